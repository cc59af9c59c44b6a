/*
 * Checks that selected kinds are alternatives to each other, as are selected members, but that an
 * item must satisfy both groups, and that the grid sorts items by descending `created`.
 */
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { expect, it } from 'vitest';
import { buildMediaCols, matchesFilter } from './media-filter';

const member = (targetId: number): ResourceTag => ({ targetType: 'USER_ACCOUNT', targetId });
const kind = (targetId: number): ResourceTag => ({ targetType: 'Filter', targetId });
/**
 * Matches kinds 99 and 98 but not 97, because the filter looks for the kind's name within `tags`.
 */
const item = {
  mediaDirectory: 'x',
  tags: 'WALKON,ACTION',
  resourceTags: [member(7)],
} as unknown as ClubMedia;

it.each([
  ['no filter', [], true],
  ['one of its kinds', [kind(99), kind(97)], true],
  ['another kind', [kind(97)], false],
  ['one of its members', [member(7), member(8)], true],
  ['its kind and another member', [kind(99), member(8)], false],
  ['its member and another kind', [kind(97), member(7)], false],
])('lets an item pass the filter for %s: %#', (_, filter, isThere) =>
  expect(matchesFilter(item, filter)).toBe(isThere),
);

it('starts with the button to add files, followed by the newest items', () => {
  const media = [1, 3, 2].map((created) => ({ ...item, created }));
  const rows = buildMediaCols(media, [], 3).map((row) =>
    row.map((cell) => (cell === 'add' ? cell : cell.created)),
  );
  // The button takes up a cell, so three items need four cells, and ceil(4 / 3) gives two rows.
  expect(rows).toEqual([['add', 3, 2], [1]]);
});
