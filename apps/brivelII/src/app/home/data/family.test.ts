/*
 * Checks which members are asked about the season, what people without a team see, and how a
 * club's own text is cleaned. The tests call plain functions on small literals, cast to the full
 * types, so a literal holds just the fields its case needs. Expected lists are compared as joined
 * first names, which also fixes their order.
 */
import type { ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import { parseClubText } from './club-text';
import { type Person, isInWaitingRoom, noTeamsMessageFor } from './family.service';
import { fieldsForSeasonAnswer, membersToAsk, membersWithoutAnswer } from './season-opt-in';

const club = { requireOptInSeasonId: 7, registrationSettings: { waitingRoom: true } } as ClubRecord;
const person = (firstName: string, address: Partial<ContactAddress>) => ({ firstName, address }) as Person;
const names = (people: Person[]) => people.map(({ firstName }) => firstName).join();

it('asks members without an answer about the season, but not those who wait to be accepted', () => {
  const family = [
    person('in', { requireOptInSeasonId: 7 }),
    person('out', { requireOptInSeasonId: 0, optedOutSeasonId: 7 }),
    person('last year', { requireOptInSeasonId: 6 }),
    person('waiting', { waitingData: {}, acceptedById: 0 }),
    person('accepted', { waitingData: {}, acceptedById: 3 }),
    person('declined', { waitingData: { declinedById: 3 }, acceptedById: 0 }),
  ];
  // Season 7 counts as answered if either field holds 7, so "in" and "out" drop out. "last year"
  // answered for season 6 and is asked again.
  expect(names(membersWithoutAnswer(family, club))).toBe('last year,accepted');
  expect(names(membersToAsk(family, club))).toBe('in,out,last year,accepted');
  // With season 0 there is no question, so even members without an answer are left out.
  expect(membersWithoutAnswer(family, { ...club, requireOptInSeasonId: 0 })).toEqual([]);
  // "declined" also has waitingData and acceptedById 0, but its declinedById takes it out of the
  // waiting room.
  expect(names(family.filter(isInWaitingRoom))).toBe('waiting');
  expect(fieldsForSeasonAnswer('out', 7)).toEqual({ requireOptInSeasonId: 0, optedOutSeasonId: 7 });
});

it('shows members without a team the text of their group', () => {
  const label = (contactLabelId: number, displayTeam: boolean, customHtml = '') =>
    ({ contactLabelId, displayTeam, customHtml, deletedDate: -1 }) as ContactLabel;
  const committee = { ...label(4, false), displayManagement: true };
  const newMembers = { ...label(5, false), displayRegistration: true };
  const section = { ...label(6, false), displayAddressBook: true };
  const closedGroup = label(7, false);
  const labels = [
    label(1, true),
    label(2, false, '<b>Soon</b>'),
    committee,
    newMembers,
    section,
    closedGroup,
  ];
  const on = (contactLabelId: number) =>
    ({ address: {}, addressLabels: [{ contactLabelId, deletedTimestamp: -1 }] }) as unknown as CurrentUser;

  expect(noTeamsMessageFor(on(1), labels)).toBeUndefined();
  expect(noTeamsMessageFor(on(4), labels)).toBeUndefined();
  expect(noTeamsMessageFor(on(2), labels)).toEqual({ text: '<b>Soon</b>' });
  // Label 3 isn't in the list. An empty text still counts as a message, unlike undefined, which
  // means that there is none.
  expect(noTeamsMessageFor(on(3), labels)).toEqual({ text: '' });
  expect(noTeamsMessageFor(on(5), labels)).toEqual({ text: '' });
  // The club has stopped new registrations, but this member still needs a team.
  expect(noTeamsMessageFor(on(7), labels)).toEqual({ text: '' });
  // This member has left their only team, and is now in the section above.
  expect(noTeamsMessageFor(on(6), labels)).toBeUndefined();
  // The address must follow the spread, or the empty one from `on` would replace it. Only this
  // flag separates the case from the one for label 3 above.
  expect(
    noTeamsMessageFor({ ...on(3), address: { isWebmaster: true } as ContactAddress }, labels),
  ).toBeUndefined();
  // The same member gets no message here, because no label in this list has displayTeam.
  expect(noTeamsMessageFor(on(3), [label(2, false)])).toBeUndefined();
});

it("allows colours in a club's own text, but doesn't let it cover the app", () => {
  const text = '<div style="color: red; position: fixed; inset: 0"><b onclick="x()">Soon</b></div>';
  // The outer div is removed and its style returned separately, with the colour but without
  // position and inset. The click handler is dropped too.
  expect(parseClubText(text)).toEqual({ markup: '<b>Soon</b>', style: 'color: red;' });
  expect(parseClubText('Soon')).toEqual({ markup: 'Soon', style: '' });
  expect(parseClubText('  ')).toBeUndefined();
});
