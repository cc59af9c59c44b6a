/*
 * Checks when a section of a post counts as filled in. A row gives a post type, a section type,
 * data that must be reported as incomplete and, if there is any, data that must pass.
 */
import type { VimblyPost, VimblySection } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import { findIncompleteSection } from './sections';

const medium = { clubMediaId: 3 };
const words = { type: 'subtitle', subtitle: 'Derby weekend' };
const match = { type: 'fixture', eventFixturedId: 7 };

// One photo is enough: the first row passes although another item has only a caption. In the
// second row the list isn't empty, but none of its items has a photo, so the section stays
// incomplete.
it.each([
  ['polaroidReel', 'Media', { mediaList: [] }, { mediaList: [{ caption: 'Gone' }, { clubMedia: medium }] }],
  ['polaroidReel', 'Media', { mediaList: [{ caption: 'Its photo was taken out' }] }, undefined],
  ['fixtures', 'Events', { eventsList: [words] }, { eventsList: [words, match] }],
] as const)('asks for what a %s shows until there is some', (type, section, empty, filled) => {
  const post = (data: unknown) =>
    ({ type, sections: [{ type: section, data }] as VimblySection[] }) satisfies Partial<VimblyPost>;
  expect(findIncompleteSection(post(empty))?.type).toBe(section);
  if (filled) {
    expect(findIncompleteSection(post(filled))).toBeUndefined();
  }
});
