import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { DateTime } from 'luxon';
import { initialPublishOptions, initialResponseOptions } from './event-options';

interface NewEventDefaults {
  user: CurrentUser;
  club: ClubRecord;
  /** The current time in the club's time zone. */
  now: DateTime;
  /** The day that the person has chosen in the calendar. */
  day?: number;
}

/** The next Saturday, or today if it is a Saturday. */
export function nextSaturday(now: DateTime): number {
  const daysUntilSaturday = (SATURDAY + 7 - now.weekday) % 7;
  return now.startOf('day').plus({ days: daysUntilSaturday }).toMillis();
}

/** The number of this weekday, from 1 for Monday to 7 for Sunday. */
const SATURDAY = 6;

/** A new event with default values. */
export function blankEvent(
  eventType: EventType,
  title: string,
  { user, club, now, day }: NewEventDefaults,
): EventFixture {
  const startDate = day ?? nextSaturday(now);
  return {
    eventFixtureId: -1,
    series: crypto.randomUUID(),
    eventType,
    title,
    opponent: '',
    description: '',
    startDate,
    meetTime: -1,
    travelTime: -1,
    matchTime: -1,
    ...(eventType !== 'Fixture' && { endDate: -1 }),
    ...(eventType === 'Training' && { dates: [startDate] }),
    meetLocation: '',
    matchLocation: '',
    kit: '',
    notes: '',
    imageUrl: null,
    locationAddress: null,
    homeFixture: 'Unknown',
    competitionId: -1,
    contactLabelIds: [],
    firstPrompt: -1,
    finalPrompt: -1,
    statistics: [],
    stripeProductIds: [],
    spacesAvailable: 0,
    requiresPrepayment: false,
    homeScore: null,
    awayScore: null,
    creatorId: user.userAccountId,
    addressBookId: club.addressBookId,
    cancelledDate: -1,
    deletedDate: -1,
    editedDate: -1,
    responseOptions: initialResponseOptions(eventType, user, club),
    publishOptions: initialPublishOptions(),
  };
}

/**
 * A blank form for a team's matches on several days. People are notified of each match twelve weeks before it, or at
 * once if it is sooner.
 */
export function blankFixtures(team: ContactLabel, title: string, defaults: NewEventDefaults): EventFixture {
  return {
    ...blankEvent('Fixture', title, defaults),
    contactLabelIds: [team.contactLabelId],
    dates: [],
    firstPromptDuration: TWELVE_WEEKS_MS,
    finalPromptDuration: SIX_DAYS_MS,
  };
}

const TWELVE_WEEKS_MS = 7_258_000_000;
const SIX_DAYS_MS = 518_400_000;
