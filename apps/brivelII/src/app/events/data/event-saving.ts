import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture, EventSaveRequest, FixtureScore } from '@common/wire/events';
import { type EventEdits, editsForNewDay, editsForNewStart } from './event-edits';
import { withTimesOnStartDay } from './event-times';
import { cleanVenue } from './venue-fields';

export type EventChange = Omit<EventSaveRequest, 'localId'>;

/** Fields that the server works out itself, or that only the app uses. */
const fieldsNotSent: (keyof EventFixture)[] = [
  'eventFixtureId',
  'contactLabelIds',
  'dates',
  'batchId',
  'series',
  'firstPromptDuration',
  'finalPromptDuration',
  'eventUserStatus',
  'eventUsersData',
  'weatherNearGame',
  'imageData',
  'dateCorrected',
  'resultUnsent',
  'editedDate',
  'changedDate',
  'cancelledDate',
  'deletedDate',
  'spacesTaken',
];

const reminderTimeFields = {
  firstPromptDuration: 'firstPrompt',
  finalPromptDuration: 'finalPrompt',
} as const;

/** The fields of an event in the server's format, with its reminders as times. */
export function fieldsToSend(event: EventFixture, names = Object.keys(event)): Partial<EventFixture> {
  const fields: Partial<EventFixture> = {};
  for (const name of names as (keyof EventFixture)[]) {
    if (!fieldsNotSent.includes(name)) {
      Object.assign(fields, { [name]: event[name] ?? null });
    }
  }
  for (const [duration, prompt] of Object.entries(reminderTimeFields) as [
    keyof typeof reminderTimeFields,
    'firstPrompt',
  ][]) {
    if (names.includes(duration) || names.includes('startDate')) {
      const before = event[duration] ?? 0;
      fields[prompt] = before > 0 ? event.startDate - before : null;
    }
  }
  const { homeScore, awayScore } = resultToSend(event);
  if ('homeScore' in fields) {
    fields.homeScore = homeScore;
  }
  if ('awayScore' in fields) {
    fields.awayScore = awayScore;
  }
  if ('imageUrl' in fields) {
    fields.imageUrl = event.imageUrl || null;
  }
  if (fields.locationAddress) {
    fields.locationAddress = cleanVenue(fields.locationAddress);
  }
  return fields;
}

/**
 * The previous values of the records and lists that are sent as a whole, because somebody else may be changing another
 * part of them.
 */
export function previousValues(known: EventFixture, names: string[]): Pick<EventChange, 'before'> {
  const wholes = (
    ['responseOptions', 'publishOptions', 'stripeProductIds', 'contactLabelIds'] as const
  ).filter((name) => names.includes(name));
  const before: Partial<EventFixture> = {
    ...Object.fromEntries(wholes.map((name) => [name, known[name]])),
    ...(['homeScore', 'awayScore', 'homeFixture'].some((name) => names.includes(name)) &&
      resultToSend(known)),
  };
  return Object.keys(before).length ? { before } : {};
}

type Result = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;

/** The result in the server's format. A score always needs to say whether the club played at home. */
export const resultToSend = ({ homeScore, awayScore, homeFixture }: Result): Result => ({
  homeScore: scoreText(homeScore),
  awayScore: scoreText(awayScore),
  homeFixture,
});

function scoreText(score: FixtureScore | undefined): string | null {
  if (score === null || score === undefined) return null;
  return typeof score === 'object' ? JSON.stringify(score) : String(score);
}

/** Moves an event to another day. Its times keep their hour, and its reminders stay as long before it. */
export function eventOnDay<Event extends EventFixture>(
  event: Event,
  startDate: number,
  dates: DateTimeService,
): Event {
  return withTimesOnStartDay({ ...event, startDate }, dates, true);
}

/**
 * The fields that can be changed for all events of a batch at once. Each event keeps its own time between meeting and
 * start.
 */
const batchFields = [
  'title',
  'kit',
  'notes',
  'locationAddress',
  'matchLocation',
  'responseOptions',
  'publishOptions',
  'spacesAvailable',
  'imageUrl',
  'imageData',
  'requiresPrepayment',
  'stripeProductIds',
  'matchTime',
  'endDate',
  'firstPromptDuration',
  'finalPromptDuration',
  'contactLabelIds',
];

/** Each match has its own team, and its title names the opponent. */
const singleMatchFields = ['title', 'contactLabelIds'];
const placeFields = ['locationAddress', 'matchLocation'];

type MatchSide = Pick<EventFixture, 'eventType' | 'homeFixture'>;

/**
 * Whether a changed field of one event also applies to another. For example, the place of a home match doesn't apply to
 * an away match.
 */
export const appliesToEvent = (event: MatchSide, other: MatchSide) => (name: string) => {
  if (!batchFields.includes(name)) return false;
  if (event.eventType !== 'Fixture') return true;
  const sides = [event.homeFixture, other.homeFixture];
  const isElsewhere = sides.includes('Home') && sides.includes('Away');
  return !singleMatchFields.includes(name) && !(isElsewhere && placeFields.includes(name));
};

/** Whether an event with a new start still lasts as long as before. */
function hasSameLength(known: EventFixture, event: EventFixture, dates: DateTimeService): boolean {
  const moved = { ...known, ...editsForNewDay(known, event.startDate, dates) };
  return { ...moved, ...editsForNewStart(moved, event.matchTime, dates) }.endDate === event.endDate;
}

/**
 * Applies the change of one event to another event of the same batch, which keeps its own day and anything else of its
 * own. `known` is the changed event as it was before.
 */
export function changeForOtherEvent(
  other: EventFixture,
  event: EventFixture,
  edits: EventEdits,
  dates: DateTimeService,
  known: EventFixture,
): EventChange {
  const keepsLength = 'matchTime' in edits && hasSameLength(known, event, dates);
  const changed = Object.keys(edits)
    .filter(appliesToEvent(event, other))
    .filter((name) => !(keepsLength && name === 'endDate'));
  const own: EventFixture = {
    ...eventOnDay(event, other.startDate, dates),
    responseOptions: { ...other.responseOptions, ...edits.responseOptions },
    publishOptions: { ...other.publishOptions, ...edits.publishOptions },
  };
  const { meetTime, endDate } = editsForNewStart(other, own.matchTime, dates);
  const meetsAnew = changed.includes('matchTime') && own.matchTime > 0 && meetTime !== undefined;
  return {
    eventFixtureId: other.eventFixtureId,
    updateFields: {
      ...fieldsToSend(own, changed),
      ...(meetsAnew && { meetTime }),
      ...(keepsLength && own.matchTime > 0 && endDate !== undefined && { endDate }),
    },
    ...previousValues(other, changed),
    ...(changed.includes('contactLabelIds') && {
      contactLabelIds: event.contactLabelIds,
      includeSubContactLabels: false,
    }),
    sendPrompts: false,
  };
}
