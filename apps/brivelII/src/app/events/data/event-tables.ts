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

/** A table of an event's people, if necessary with their answers. */
export function invitedPeopleTable(
  rows: readonly InviteRow[],
  eventType: EventType,
  withAnswers: boolean,
): Table {
  const withTeams = eventType !== 'Fixture';
  return {
    header: [
      'Membership Id',
      'Shirt No.',
      'First Name',
      'Last Name',
      ...(withTeams ? ['Teams'] : []),
      ...(withAnswers ? ['Availability', 'Response'] : []),
    ],
    cells: rows.map(({ contact, eventUser, teams = '' }) => [
      contact.userAccountId,
      contact.address.position?.shirtNo || 'n/a',
      contact.firstName,
      contact.lastName,
      ...(withTeams ? [sanitiseToNodes(teams).textContent ?? ''] : []),
      ...(withAnswers
        ? [currentResponse(eventUser) ?? (eventUser.contact ? 'N/A' : 'n/a'), eventUser.responseMessage ?? '']
        : []),
    ]),
  };
}

interface EventTableSources {
  labels: ReadonlyMap<number, ContactLabel>;
  competitions: ReadonlyMap<number, Pick<Competition, 'title'>>;
  format: (time: number, format: string) => string;
  score: (event: EventFixture) => string;
}

export function eventTable(
  events: readonly EventFixture[],
  { labels, competitions, format, score }: EventTableSources,
): Table {
  const short = (id: number) => teamInitials(labels.get(id) ?? { name: '' });
  return {
    header: [
      'Date:',
      'Time:',
      'Title:',
      'H/A:',
      'Score:',
      'Type:',
      'Competition:',
      'Venue:',
      'Linked Teams:',
    ],
    cells: events.map((event) => {
      const { eventType, contactLabelIds, competitionId, matchTime } = event;
      const isMatch = eventType === 'Fixture';
      const [only = 0, ...others] = contactLabelIds;
      const team = others.length ? '' : short(only);
      return [
        format(event.startDate, 'dd/MM/yy'),
        matchTime > 0 ? format(matchTime, 'H:mm') : 'TBC',
        `${team} ${isMatch && event.opponent ? `vs ${event.opponent}` : event.title}`.trim(),
        isMatch ? event.homeFixture : 'N/A',
        isCancelled(event) ? 'Cancelled' : isMatch ? score(event) : '',
        eventType,
        (isMatch && competitions.get(competitionId)?.title) || '',
        venueText(event.locationAddress),
        teamsText(contactLabelIds.map(short)),
      ];
    }),
  };
}

function venueText(venue: EventVenue | null): string {
  const { venueName, city, postCode } = venue ?? {};
  if (!venueName && !postCode) return '';
  return [venueName ?? '', ...(city ? [city] : []), postCode ?? ''].join(', ');
}

/** The first five teams, and the number of further ones. */
function teamsText(teams: string[]): string {
  const more = teams.length - 5;
  return `${teams.slice(0, 5).join(', ')}${more > 0 ? ` +${more}` : ''}`;
}
