/*
 * Turns a typed term into the rows of a single list, in which each heading is followed by its
 * results. The term and the texts are normalised in the same way and compared by substring, while
 * an account number must match in full. Nothing is kept between searches, and the candidates come
 * from the caller.
 */
import { normaliseForSearch } from '@app/shared/data/search-text';
import { eventStart, isExistingEvent } from '@common/events';
import { fullName } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

export type TagSearchResult = { person: Contact } | { team: ContactLabel } | { event: EventFixture };
export type TagKind = 'People' | 'Teams/Groups' | 'Events';
/**
 * A row has one key, which tells its kind, so readers tell rows apart with `in`.
 */
export type TagSearchRow = TagSearchResult | { heading: TagKind };

interface Taggable {
  people: readonly Contact[];
  /** Returns the names of a person's teams. */
  teamsOf: (person: Contact) => string;
  teams: readonly ContactLabel[];
  events: readonly EventFixture[];
}

/**
 * Searches for members, teams and events to tag. Members or teams come first, whichever has fewer results. Events come
 * last.
 */
export function searchTags(searchTerm: string, { people, teamsOf, teams, events }: Taggable): TagSearchRow[] {
  const searchedText = normaliseForSearch(searchTerm.trim());
  // Every string contains the empty text, so without this return a blank term would list
  // everything.
  if (!searchedText) return [];

  const matches = (...texts: (string | undefined)[]) =>
    texts.some((text) => normaliseForSearch(text ?? '').includes(searchedText));
  const foundPeople = people.filter((person) => {
    const clubCodes = (person.dravoVouchers ?? []).map(({ club }) => club);
    // For a term such as "otter", `Number` gives NaN, which equals no number. By this check, "7"
    // finds account 7 but not 70.
    const hasSearchedId = person.userAccountId === Number(searchedText);
    return hasSearchedId || matches(fullName(person), teamsOf(person), ...clubCodes);
  });
  const foundTeams = teams.filter((team) => matches(team.name, team.emailUserName));
  const foundEvents = nearestFirst(events.filter((event) => matches(event.title)));

  const peopleRows = withHeading(
    'People',
    foundPeople.map((person) => ({ person })),
  );
  const teamRows = withHeading(
    'Teams/Groups',
    foundTeams.map((team) => ({ team })),
  );
  const eventRows = withHeading(
    'Events',
    foundEvents.map((event) => ({ event })),
  );
  // Compares the numbers of matches without headings. One team and two people put the team first,
  // while one of each keeps people first.
  return foundTeams.length < foundPeople.length
    ? [...teamRows, ...peopleRows, ...eventRows]
    : [...peopleRows, ...teamRows, ...eventRows];
}

/**
 * A kind without results gets no heading either.
 */
const withHeading = (heading: TagKind, results: TagSearchResult[]): TagSearchRow[] =>
  results.length ? [{ heading }, ...results] : [];

/** Sorts the events by their distance from now, because photos usually show a recent match. */
function nearestFirst(events: readonly EventFixture[]): EventFixture[] {
  // Past and future count alike: a match two days ago comes before one in three days.
  const distanceFromNow = (event: EventFixture) => Math.abs(eventStart(event) - Date.now());
  // `filter` returns a new array, so sorting in place leaves the caller's events in their order.
  const existingEvents = events.filter(isExistingEvent);
  return existingEvents.sort((first, second) => distanceFromNow(first) - distanceFromNow(second));
}
