/*
 * Searches a small set of people, teams and events, and compares the headings and names of the
 * resulting rows in their exact order.
 */
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { expect, it } from 'vitest';
import { searchTags } from './tag-search';

const person = (userAccountId: number, firstName: string) =>
  ({ userAccountId, firstName, lastName: 'Otter' }) as Contact;
const team = (name: string) => ({ name }) as ContactLabel;
const event = (title: string, days: number) =>
  ({ title, deletedDate: -1, startDate: Date.now() + days * DAY_MS }) as EventFixture;
const taggable = {
  people: [person(7, 'Sami'), person(8, 'Noah')],
  // Only Noah has a team, so a search for its name must find him as well as the team itself.
  teamsOf: ({ userAccountId }: Contact) => (userAccountId === 8 ? 'Herons' : ''),
  teams: [team('Otters'), team('Herons')],
  events: [event('Otters v Owls', -90), event('Otters v Rooks', -1)],
};
const found = (term: string, more = {}) =>
  searchTags(term, { ...taggable, ...more }).map((row) => {
    if ('heading' in row) return row.heading;
    if ('person' in row) return row.person.firstName;
    return 'team' in row ? row.team.name : row.event.title;
  });

// "otter" finds one team but two people by their surname, so the team comes first, and the event
// of yesterday precedes the one 90 days ago. "HERONS" finds one of each, and in a tie people come
// first. "7" finds Sami by the account number.
it.each([
  ['', []],
  [
    'otter',
    ['Teams/Groups', 'Otters', 'People', 'Sami', 'Noah', 'Events', 'Otters v Rooks', 'Otters v Owls'],
  ],
  ['HERONS', ['People', 'Noah', 'Teams/Groups', 'Herons']],
  ['7', ['People', 'Sami']],
])('finds by "%s"', (term, expected) => expect(found(term)).toEqual(expected));
