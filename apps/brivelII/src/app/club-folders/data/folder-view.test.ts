/*
 * Checks the functions that sort, arrange and compare folders and files, using objects with only
 * the fields that these cases need. The expected values also record rules that are easy to break,
 * such as the order of the teams and when a move loses a lock.
 */
import type { ContactLabel } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import {
  columnCount,
  findLostLocks,
  nameOf,
  sortFolders,
  splitIntoRows,
  teamsWithAccess,
} from './folder-view';

const folder = (folderName: string, contactLabelIds: number[] = []) =>
  ({ folderName, contactLabelIds, parentSessionFolderId: 1 }) as never;
const file = (title: string, madeTimeStamp: number) =>
  ({ title, madeTimeStamp, sessionEntityId: 1 }) as never;

it('ignores capitals when sorting by name, and sorts only files by date', () => {
  const folders = [folder('Beta'), folder('alpha')];
  const files = [file('b', 1), file('A', 3), file('c', 2)];
  const order = (by?: 'name' | 'date') => sortFolders(folders, files, by).map(nameOf).join(' ');
  expect(order()).toBe('Beta alpha b A c');
  expect(order('name')).toBe('alpha Beta A b c');
  // The folders keep their given order, while the files follow their time stamps 3, 2, 1.
  expect(order('date')).toBe('Beta alpha A c b');
});

it('arranges tiles in rows, even on a narrow page', () => {
  // A tile is 173 pixels wide, so 345 is one pixel short of two columns and 520 just fits three. A
  // width of 100 would give 0 columns without the minimum of 1, and `splitIntoRows` would then
  // never advance.
  expect([100, 345, 346, 520].map(columnCount)).toEqual([1, 1, 2, 3]);
  expect(splitIntoRows([1, 2, 3, 4, 5, 6, 7, 8, 9], 3).map((row) => row.length)).toEqual([3, 3, 3]);
  expect(splitIntoRows([1, 2, 3, 4], 3)).toEqual([[1, 2, 3], [4]]);
});

it('names the teams that may open a folder, with sections instead of their teams, and without deleted ones', () => {
  const label = (contactLabelId: number, name: string, fields: Partial<ContactLabel> = {}) =>
    ({ contactLabelId, name, parentContactLabelId: 0, deletedDate: -1, ...fields }) as ContactLabel;
  const labels = [
    label(1, 'Old team', { displayTeam: true, deletedDate: 5 }),
    label(2, 'First team', { displayTeam: true, parentContactLabelId: 4 }),
    label(3, 'Second team', { displayTeam: true }),
    label(4, 'Seniors', { displayAddressBook: true }),
    label(5, 'Committee'),
  ];
  const names = (...ids: number[]) => teamsWithAccess(folder('', ids), labels).map(({ name }) => name);
  // Team 2 is named because its section, 4, isn't among the ids.
  expect(names(1, 2)).toEqual(['First team']);
  // Now section 4 stands for team 2. The others follow as section, group, team, whatever the order
  // of the ids. 'Committee' has neither display field, so it counts as a group.
  expect(names(5, 4, 3, 2, 1)).toEqual(['Seniors', 'Committee', 'Second team']);
});

// Each row holds the locks before and after the move, and how many are lost. Each inner array
// contains the label ids of one locked folder.
it.each([
  ['to the whole club', [[4]], [], 1],
  ['to other people', [[4]], [[5]], 1],
  ['to one of the teams that could open it before', [[4]], [[2]], 0],
  ['within the same folder', [[5], [4]], [[5], [4]], 0],
  ['out of the inner of two', [[5], [4]], [[4]], 1],
  ['from where all could see it', [], [[5]], 0],
])('finds out whether more people can open something after a move: %s', (_, before, after, lost) => {
  const label = (contactLabelId: number, parentContactLabelId = 0) =>
    ({ contactLabelId, parentContactLabelId, deletedDate: -1 }) as ContactLabel;
  const [from, to] = [before, after].map((locks) => locks.map((ids) => folder('', ids)));
  // Label 2 belongs to 4, so a lock for [2] is as strict as one for [4], but a lock for [5] isn't.
  expect(findLostLocks(from!, to!, [label(2, 4), label(4), label(5)])).toHaveLength(lost);
});
