/*
 * Checks isBlankBlock against two lists of samples, one that must count as blank and one that must
 * not.
 */
import type { ContentBlock } from '@common/wire/website';
import { expect, test } from 'vitest';
import { isBlankBlock } from './blocks';
import { createTable } from './table-block';

test('recognises blocks without content, which readers should not see', () => {
  const isBlank = (type: string, blockData: unknown) =>
    isBlankBlock({ id: '1', type, blockData } as ContentBlock);
  const table = createTable();
  const blank = [
    ['TEXT', '<p><br></p><p>&nbsp;</p>'],
    ['IMAGES', []],
    ['MEDIA & TEXT', { text: '', images: '' }],
    ['TABLE', table],
    ['FAQs', ''],
  ] as const;
  const filled = [
    ['TEXT', '<p><img src="/a.png"></p>'],
    ['MEDIA & TEXT', { text: '', images: [{}] }],
    ['TABLE', { ...table, data: [...table.data, ['', '10:30']] }],
    ['FAQs', { displayName: 'Where?' }],
  ] as const;
  // Keeps only the misjudged samples, so a failure shows which ones they are.
  expect(blank.filter(([type, data]) => !isBlank(type, data))).toEqual([]);
  expect(filled.filter(([type, data]) => isBlank(type, data))).toEqual([]);
});
