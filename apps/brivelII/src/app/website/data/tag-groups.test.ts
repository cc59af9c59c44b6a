/*
 * Checks how a flat list of page tags is split into consecutive groups, and when a group gets an
 * explanation.
 */
import type { PageTag } from '@common/wire/website';
import { expect, it } from 'vitest';
import { groupTags } from './tag-groups';

it('starts a group for each type of tags, and explains sections after the second selected tag', () => {
  const shape = (types: string[], ticked = 1) =>
    groupTags(
      types.map((type, at): PageTag => ({
        type,
        tagTitle: `${at}`,
        tagDataId: null,
        tagsChecked: at === ticked,
      })),
    ).map(({ type, tags, hasExplanation }) => `${type} ${tags.length}${hasExplanation ? ' explained' : ''}`);
  // Only neighbours are grouped, so the second label starts a new group.
  expect(shape(['label', 'team', 'label'])).toEqual(['label 1', 'team 1', 'label 1']);
  expect(shape(['label', 'label', 'section'])).toEqual(['label 2', 'section 1 explained']);
  expect(shape(['label', 'label', 'section'], 0)).toEqual(['label 2', 'section 1']);
  // A section group that comes first has no explanation, even with the second tag ticked.
  expect(shape(['section', 'section'])).toEqual(['section 2']);
});
