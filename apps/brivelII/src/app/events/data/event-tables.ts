/*
 * Turns events, or the people invited to one, into tables of translated headings and plain cell
 * values. The two exported functions work independently and keep no state: callers pass in the
 * rows, the lookup maps, the formatters and the translations. Headings and cells are matched only
 * by position, so a column must be added, moved or removed in both places.
 */
import { sanitiseToNodes } from '@app/platform/data/markup';
import { teamInitials } from '@app/shared/data/person';
import { currentResponse, isCancelled } from '@common/events';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventType, EventUser, EventVenue } from '@common/wire/events';

interface Table {
  header: string[];
  cells: (string | number)[][];
}

interface InviteRow {
  contact: Contact;
  eventUser: EventUser;
  /** The member's teams, as markup. Not needed for a match. */
  teams?: string;
}

/** Translates a heading or word of these tables. */
type TableText = (key: string) => string;

/** A table of an event's people, if necessary with their answers. */
export function invitedPeopleTable(
  rows: readonly InviteRow[],
  eventType: EventType,
  withAnswers: boolean,
  text: TableText,
): Table {
  const withTeams = eventType !== 'Fixture';
  const columns = ['memberId', 'shirtNo', 'firstName', 'lastName'];
  if (withTeams) {
    columns.push('teams');
  }
  if (withAnswers) {
    columns.push('availability', 'response');
  }
  const cells = rows.map(({ contact, eventUser, teams = '' }) => {
    // The values follow the order of `columns`, and the two conditions below must match those
    // above. With `||`, a shirt number of 0 is also replaced by the text.
    const row = [
      contact.userAccountId,
      contact.address.position?.shirtNo || text('people.noShirtNo'),
      contact.firstName,
      contact.lastName,
    ];
    if (withTeams) {
      // Only the text of the markup goes into the cell, without its tags.
      row.push(sanitiseToNodes(teams).textContent ?? '');
    }
    if (withAnswers) {
      // Without a current response, the key depends on whether `eventUser` has a contact.
      const noAnswer = eventUser.contact ? 'noAnswer' : 'noAnswerOfMember';
      const answer = currentResponse(eventUser) ?? noAnswer;
      row.push(text(`people.${answer}`), eventUser.responseMessage ?? '');
    }
    return row;
  });
  return { header: columns.map((column) => text(`people.${column}`)), cells };
}

interface EventTableSources {
  labels: ReadonlyMap<number, ContactLabel>;
  competitions: ReadonlyMap<number, Pick<Competition, 'title'>>;
  format: (time: number, format: string) => string;
  score: (event: EventFixture) => string;
  text: TableText;
}

export function eventTable(events: readonly EventFixture[], sources: EventTableSources): Table {
  const columns = ['date', 'time', 'title', 'side', 'score', 'type', 'competition', 'venue', 'teams'];
  return {
    header: columns.map((column) => sources.text(`events.${column}`)),
    cells: events.map((event) => eventCells(event, sources)),
  };
}

function eventCells(
  event: EventFixture,
  { labels, competitions, format, score, text }: EventTableSources,
): string[] {
  const { eventType, contactLabelIds, competitionId, matchTime } = event;
  const isMatch = eventType === 'Fixture';
  // An id without a label still takes a place in the list, so the count of teams stays right.
  const teams = contactLabelIds.map((id) => teamInitials(labels.get(id) ?? { name: '' }));
  // The initials go before the title only if there is exactly one team. Otherwise this is empty,
  // and `trim` below removes the leading space.
  const onlyTeam = teams.length > 1 ? '' : (teams[0] ?? '');
  const title = isMatch && event.opponent ? `${text('events.against')} ${event.opponent}` : event.title;
  // Spreadsheets would read "2 : 1" as a time.
  const result = isMatch ? score(event).replace(' : ', '–') : '';
  const competitionTitle = isMatch ? competitions.get(competitionId)?.title : '';
  // The order is that of `columns` in `eventTable`. A cancelled event shows that word instead of
  // its score, and a `matchTime` of 0 gives the text for no time.
  return [
    format(event.startDate, 'dd/MM/yy'),
    matchTime > 0 ? format(matchTime, 'H:mm') : text('events.noTime'),
    `${onlyTeam} ${title}`.trim(),
    text(`events.${isMatch ? event.homeFixture : 'noSide'}`),
    isCancelled(event) ? text('events.cancelled') : result,
    text(`events.${eventType}`),
    competitionTitle || '',
    venueText(event.locationAddress),
    teamsText(teams),
  ];
}

function venueText(venue: EventVenue | null): string {
  const { venueName, city, postCode } = venue ?? {};
  // A city alone isn't enough to fill the cell. A venue of null ends here too.
  if (!venueName && !postCode) return '';

  const [name, code] = [venueName ?? '', postCode ?? ''];
  const parts = city ? [name, city, code] : [name, code];
  return parts.join(', ');
}

/** The first five teams, and the number of further ones. */
function teamsText(teams: string[]): string {
  const firstTeams = teams.slice(0, 5).join(', ');
  // Seven teams give the first five and "+2", while exactly five give 0 and so no suffix.
  const furtherCount = teams.length - 5;
  return furtherCount > 0 ? `${firstTeams} +${furtherCount}` : firstTeams;
}
