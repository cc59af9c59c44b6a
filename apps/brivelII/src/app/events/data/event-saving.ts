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

/** The server stores when a reminder is sent, and the form how long before the event. */
const reminderTimeFields = {
  firstPromptDuration: 'firstPrompt',
  finalPromptDuration: 'finalPrompt',
} as const;

/** The fields of an event in the server's format, with its reminders as times. */
export function fieldsToSend(event: EventFixture, fieldNames = Object.keys(event)): Partial<EventFixture> {
  const fields: Partial<EventFixture> = {};
  for (const name of fieldNames as (keyof EventFixture)[]) {
    if (!fieldsNotSent.includes(name)) {
      Object.assign(fields, { [name]: event[name] ?? null });
    }
  }
  Object.assign(fields, reminderTimes(event, fieldNames));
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

/** When the reminders are sent. They also change if the event moves to another day. */
function reminderTimes(
  event: EventFixture,
  changedFields: string[],
): Pick<EventFixture, 'firstPrompt' | 'finalPrompt'> {
  const times: Pick<EventFixture, 'firstPrompt' | 'finalPrompt'> = {};
  for (const durationField of ['firstPromptDuration', 'finalPromptDuration'] as const) {
    if (changedFields.includes(durationField) || changedFields.includes('startDate')) {
      const duration = event[durationField] ?? 0;
      times[reminderTimeFields[durationField]] = duration > 0 ? event.startDate - duration : null;
    }
  }
  return times;
}

/**
 * The previous values of the records and lists that are sent as a whole. With them, the server keeps what somebody else
 * has changed in another part of the same list.
 */
export function previousValues(stored: EventFixture, changedFields: string[]): Pick<EventChange, 'before'> {
  const before: Partial<EventFixture> = {};
  for (const name of ['responseOptions', 'publishOptions', 'stripeProductIds', 'contactLabelIds'] as const) {
    if (changedFields.includes(name)) {
      Object.assign(before, { [name]: stored[name] });
    }
  }
  const resultFields = ['homeScore', 'awayScore', 'homeFixture'];
  if (resultFields.some((name) => changedFields.includes(name))) {
    Object.assign(before, resultToSend(stored));
  }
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
  return withTimesOnStartDay({ ...event, startDate }, dates);
}

/**
 * The fields that can be changed for all events of a batch at once. The meeting time isn't among them, because it moves
 * with the start.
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

/** These fields differ from match to match: each has its own team, and its title names the opponent. */
const singleMatchFields = ['title', 'contactLabelIds'];
const placeFields = ['locationAddress', 'matchLocation'];

type MatchSide = Pick<EventFixture, 'eventType' | 'homeFixture'>;

/**
 * Returns a function that says whether a changed field of `event` can also be changed in `other`. For example, the place
 * of a home match doesn't apply to an away match.
 */
export const appliesToEvent = (event: MatchSide, other: MatchSide) => (fieldName: string) => {
  if (!batchFields.includes(fieldName)) return false;
  if (event.eventType !== 'Fixture') return true;
  if (singleMatchFields.includes(fieldName)) return false;

  const sides = [event.homeFixture, other.homeFixture];
  const isOneHomeAndOneAway = sides.includes('Home') && sides.includes('Away');
  return !(isOneHomeAndOneAway && placeFields.includes(fieldName));
};

/** Whether an event still lasts as long as before, although it has a new start. */
function hasSameLength(before: EventFixture, event: EventFixture, dates: DateTimeService): boolean {
  const movedToDay = { ...before, ...editsForNewDay(before, event.startDate, dates) };
  const movedToStart = { ...movedToDay, ...editsForNewStart(movedToDay, event.matchTime, dates) };
  return movedToStart.endDate === event.endDate;
}

/**
 * Applies the change of one event to another event of the same batch, which keeps its own day and anything else of its
 * own. `before` is the changed event as it was before.
 */
export function changeForOtherEvent(
  other: EventFixture,
  event: EventFixture,
  edits: EventEdits,
  dates: DateTimeService,
  before: EventFixture,
): EventChange {
  const keepsLength = 'matchTime' in edits && hasSameLength(before, event, dates);
  const changedFields = Object.keys(edits)
    .filter(appliesToEvent(event, other))
    .filter((name) => !(keepsLength && name === 'endDate'));
  const changedEvent: EventFixture = {
    ...eventOnDay(event, other.startDate, dates),
    responseOptions: { ...other.responseOptions, ...edits.responseOptions },
    publishOptions: { ...other.publishOptions, ...edits.publishOptions },
  };
  const updateFields = fieldsToSend(changedEvent, changedFields);
  if (changedEvent.matchTime > 0) {
    const { meetTime, endDate } = editsForNewStart(other, changedEvent.matchTime, dates);
    if (changedFields.includes('matchTime') && meetTime !== undefined) {
      updateFields.meetTime = meetTime;
    }
    if (keepsLength && endDate !== undefined) {
      updateFields.endDate = endDate;
    }
  }
  const change: EventChange = {
    eventFixtureId: other.eventFixtureId,
    updateFields,
    ...previousValues(other, changedFields),
    sendPrompts: false,
  };
  if (changedFields.includes('contactLabelIds')) {
    change.contactLabelIds = event.contactLabelIds;
    change.includeSubContactLabels = false;
  }
  return change;
}
