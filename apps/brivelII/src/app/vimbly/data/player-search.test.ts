/*
 * Checks the member search and the conversion of people into entries of the team sheet. The
 * contacts contain just the fields that the tests need, and casts hide the rest from the compiler.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { searchPlayers, teamsheetEntryOf } from './player-search';

const member = (userAccountId: number, firstName: string, lastName = 'Ito') =>
  ({
    userAccountId,
    firstName,
    lastName,
    address: { position: { shirtNo: '7', position: 'RW' } },
  }) as Contact;

// Four nearby matches are below the minimum of five, so the club is searched too, without
// repeating those four. With five matches, member 9 is left out.
it('searches the whole club only if the person’s own section has few matches', () => {
  const near = [1, 2, 3, 4].map((id) => member(id, 'Ada'));
  const far = [...near, member(9, 'Ada')];
  const ids = (list: Contact[]) => list.map(({ userAccountId }) => userAccountId);
  expect(ids(searchPlayers('ada', near, far, () => ''))).toEqual([1, 2, 3, 4, 9]);
  const five = [...near, member(5, 'Ada')];
  expect(ids(searchPlayers(' ADA i', five, [...five, member(9, 'Ada')], () => ''))).toEqual([1, 2, 3, 4, 5]);
  expect(
    ids(searchPlayers('otters', near, [], ({ userAccountId }) => (userAccountId === 2 ? 'Otters' : ''))),
  ).toEqual([2]);
});

// "Vice Captain" also contains "Captain", so a plain text search would mark both. The position in
// the invitation, "GK", takes precedence over the stored "RW".
it('marks captains, but not vice-captains', () => {
  const contact = member(1, 'Ada');
  const invited = (roleInTeam: string) =>
    ({ contact, userAccountId: 1, roleInTeam, position: 'GK' }) as never;
  expect(teamsheetEntryOf(invited('Captain'))).toMatchObject({
    isCaptain: true,
    position: 'GK',
    shirtNumber: '7',
  });
  expect(teamsheetEntryOf(invited('Vice Captain')).isCaptain).toBe(false);
  expect(teamsheetEntryOf(contact)).toMatchObject({ isCaptain: false, position: 'RW' });
});
