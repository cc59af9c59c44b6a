/*
 * Checks how rows move between two lists, and how an edited team sheet is merged with the players
 * picked since. Single letters stand for rows, so a whole result reads as one string.
 */
import { expect, it } from 'vitest';
import { addPeople, mergeTeamChanges, moveRows } from './organised-lists';

const lists = { team: ['a', 'b', 'c', 'd'], subs: ['e', 'f'] };
type Name = keyof typeof lists;

// Each case gives the dragged row, its target, the selected rows and the result. Moving a to index
// 2 takes it out first, leaving bcd, and gives bcad.
it.each<[string, [Name, number], [Name, number], string, string]>([
  ['a row down its list', ['team', 0], ['team', 2], '', 'bcad ef'],
  ['a row into the other list', ['team', 1], ['subs', 1], '', 'acd ebf'],
  ['a row to the end of the other list', ['team', 3], ['subs', 2], '', 'abc efd'],
  ['selected rows of both lists', ['team', 1], ['subs', 2], 'bde', 'ac fbde'],
  ['selected rows up, onto one of them', ['team', 3], ['team', 1], 'bd', 'abdc ef'],
  ['only the dragged row if it isn’t selected', ['team', 0], ['subs', 0], 'bd', 'bcd aef'],
])('moves %s', (_, [list, index], [to, place], chosen, expected) => {
  const moved = moveRows(lists, { list, index }, { list: to, index: place }, (row) => chosen.includes(row));
  expect(`${moved.team.join('')} ${moved.subs.join('')}`).toBe(expected);
});

it('keeps the order of a team sheet, and still updates the players who were dropped or picked in the meantime', () => {
  const person = (userAccountId: number) => ({
    userAccountId,
    firstName: 'P',
    lastName: String(userAccountId),
  });
  const guest = { firstName: 'A', lastName: 'Guest' };
  const before = { teamsheet: [1, 2, 3].map(person), subStaff: [person(4)] };
  const written = { teamsheet: [person(3), guest, person(2), person(1)], subStaff: [person(4)] };
  const now = { teamsheet: [1, 3, 5].map(person), subStaff: [] };
  // Player 2 was dropped and 5 picked since, so 3, guest, 2, 1 becomes 3, guest, 1, 5.
  expect(mergeTeamChanges(before, written, now)).toEqual({
    teamsheet: [person(3), guest, person(1), person(5)],
    subStaff: [],
  });
  expect(mergeTeamChanges(before, written, before)).toEqual(written);
  // Player 5 is already listed and isn't repeated.
  expect(addPeople(now, [person(5), person(6), guest])).toEqual([...now.teamsheet, person(6), guest]);
});
