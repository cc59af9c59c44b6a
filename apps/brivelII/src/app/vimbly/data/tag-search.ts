import { normaliseForSearch } from '@app/shared/data/search-text';
import { eventStart, isExistingEvent } from '@common/events';
import { fullName } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

export type TagSearchResult = { person: Contact } | { team: ContactLabel } | { event: EventFixture };
export type TagKind = 'People' | 'Teams/Groups' | 'Events';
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
export function searchTags(term: string, { people, teamsOf, teams, events }: Taggable): TagSearchRow[] {
  const wanted = normaliseForSearch(term.trim());
  if (!wanted) return [];

  const has = (...texts: (string | undefined)[]) =>
    texts.some((text) => normaliseForSearch(text ?? '').includes(wanted));
  const isPerson = (one: Contact) =>
    has(fullName(one), teamsOf(one), ...(one.dravoVouchers ?? []).map(({ club }) => club)) ||
    one.userAccountId === Number(wanted);
  const peopleFound = people.filter(isPerson).map((person): TagSearchResult => ({ person }));
  const teamsFound = teams
    .filter((team) => has(team.name, team.emailUserName))
    .map((team): TagSearchResult => ({ team }));
  const eventsFound = nearestFirst(events.filter((event) => has(event.title))).map(
    (event): TagSearchResult => ({
      event,
    }),
  );
  const byPeople: [TagKind, TagSearchResult[]] = ['People', peopleFound];
  const byTeams: [TagKind, TagSearchResult[]] = ['Teams/Groups', teamsFound];
  const order = teamsFound.length < peopleFound.length ? [byTeams, byPeople] : [byPeople, byTeams];
  return [...order, ['Events', eventsFound] as [TagKind, TagSearchResult[]]].flatMap(([heading, found]) =>
    found.length ? [{ heading }, ...found] : [],
  );
}

/** Sorts the events by their distance from now, because photos usually show a recent match. */
function nearestFirst(events: readonly EventFixture[]): EventFixture[] {
  const away = (event: EventFixture) => Math.abs(eventStart(event) - Date.now());
  return events.filter(isExistingEvent).sort((one, other) => away(one) - away(other));
}
