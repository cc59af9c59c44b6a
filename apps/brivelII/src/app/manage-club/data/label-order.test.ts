/*
 * Checks where findDropPosition puts a dragged row, using small trees that flattenTree turns into
 * rows. The arguments are the old index, the index among the rows without the dragged one, and the
 * change of depth. The expected places consist of the parent's id, with 0 for the top, and the
 * index among the siblings.
 */
import type { ContactLabel } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { findDropPosition, flattenTree } from './label-order';

const label = (contactLabelId: number, parentContactLabelId: number, ...childLabels: ContactLabel[]) =>
  ({ contactLabelId, parentContactLabelId, childLabels }) as ContactLabel;

// The club (1) has the seniors (2) with teams 3 and 4, and the juniors (5) with team 6.
const club = label(1, 0, label(2, 1, label(3, 2), label(4, 2)), label(5, 1, label(6, 5)));
/**
 * The flag makes the club the root section, so no other row may stand at the top. The rows 0 to 5
 * are the labels 1, 2, 3, 4, 5 and 6.
 */
const rows = flattenTree([{ ...club, displayAddressBook: true }]);

it('sorts the sections of a club that has several at the top', () => {
  const sections = flattenTree([label(2, 0, label(3, 2)), label(5, 0, label(6, 5))]);
  expect(findDropPosition(sections, 2, 0, 0)).toEqual({ parentContactLabelId: 0, orderIndex: 0 });
  expect(findDropPosition(sections, 0, 3, 0)).toEqual({ parentContactLabelId: 0, orderIndex: 1 });
});

it('can move teams and groups out of another one again', () => {
  const team = (one: ContactLabel) => ({ ...one, displayTeam: true });
  const young = flattenTree([team(label(2, 0, label(3, 2), team(label(4, 2))))]);
  // Team 4 follows at depth 1 and keeps team 3 at that depth, so the move to the left changes
  // nothing. As the last row, either team can reach depth 0.
  expect(findDropPosition(young, 1, 1, -1)).toBeUndefined();
  expect(findDropPosition(young, 2, 2, -1)).toEqual({ parentContactLabelId: 0, orderIndex: 1 });
  expect(findDropPosition(young, 1, 2, -1)).toEqual({ parentContactLabelId: 0, orderIndex: 1 });
  const section = { ...label(2, 0, team(label(3, 2))), displayAddressBook: true };
  const sections = flattenTree([section, label(5, 0, label(6, 5))]);
  expect(findDropPosition(sections, 1, 1, -1)).toEqual({ parentContactLabelId: 0, orderIndex: 1 });
  expect(findDropPosition(sections, 3, 3, -1)).toEqual({ parentContactLabelId: 0, orderIndex: 2 });
});

// The numbers are from, to and sideways, then the parent and index. For 3, 5, -1, team 4 goes from
// depth 2 to 1 below all other rows. Its parent is the club, and groups 2 and 5 stand before it,
// which gives [1, 2].
it.each([
  ['to the first place', 3, 2, 0, [2, 0]],
  ['into another group', 3, 4, 0, [5, 0]],
  ['behind its last one', 2, 5, 0, [5, 1]],
  ['out of a group, by a move to the left', 3, 5, -1, [1, 2]],
  ['with what stands under it', 4, 1, 0, [1, 0]],
  ['below the row above, by a move to the right', 3, 3, 1, [3, 0]],
  ['nowhere', 3, 3, 0, undefined],
  ['not before the club itself', 3, 0, 0, undefined],
])('drops a team %s', (_, from, to, sideways, place) => {
  const { parentContactLabelId, orderIndex } = findDropPosition(rows, from, to, sideways) ?? {};
  expect(parentContactLabelId === undefined ? undefined : [parentContactLabelId, orderIndex]).toEqual(place);
});
