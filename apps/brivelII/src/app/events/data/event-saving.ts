import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture, EventSaveRequest, FixtureScore } from '@common/wire/events';
import { type EventEdits, movedTo, startingAt } from './event-edits';
import { withTimesOnStartDay } from './event-times';
import { cleanVenue } from './venue-fields';

export type Change = Omit<EventSaveRequest, 'localId'>;

/** What the server works out, or what only the app knows. */
const neverSent: (keyof EventFixture)[] = [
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

const prompts = { firstPromptDuration: 'firstPrompt', finalPromptDuration: 'finalPrompt' } as const;

/** The fields of an event as they travel, with its reminders as times. */
export function fieldsOf(event: EventFixture, names = Object.keys(event)): Partial<EventFixture> {
  const fields: Partial<EventFixture> = {};
  for (const name of names as (keyof EventFixture)[]) {
    if (!neverSent.includes(name)) {
      Object.assign(fields, { [name]: event[name] ?? null });
    }
  }
  for (const [duration, prompt] of Object.entries(prompts) as [keyof typeof prompts, 'firstPrompt'][]) {
    if (names.includes(duration) || names.includes('startDate')) {
      const before = event[duration] ?? 0;
      fields[prompt] = before > 0 ? event.startDate - before : null;
    }
  }
  const { homeScore, awayScore } = sentResult(event);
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

/** Of what is sent whole, how it was: somebody else may be changing another part of it. */
export function wholesOf(known: EventFixture, names: string[]): Pick<Change, 'before'> {
  const wholes = (
    ['responseOptions', 'publishOptions', 'stripeProductIds', 'contactLabelIds'] as const
  ).filter((name) => names.includes(name));
  const before: Partial<EventFixture> = {
    ...Object.fromEntries(wholes.map((name) => [name, known[name]])),
    ...(['homeScore', 'awayScore', 'homeFixture'].some((name) => names.includes(name)) && sentResult(known)),
  };
  return Object.keys(before).length ? { before } : {};
}

type Result = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;

/** As it travels. A score says little without the side on which the club played. */
export const sentResult = ({ homeScore, awayScore, homeFixture }: Result): Result => ({
  homeScore: scoreText(homeScore),
  awayScore: scoreText(awayScore),
  homeFixture,
});

function scoreText(score: FixtureScore | undefined): string | null {
  if (score === null || score === undefined) return null;
  return typeof score === 'object' ? JSON.stringify(score) : String(score);
}

/** The event on another day. Its times keep their hour, and so do its reminders their distance. */
export function onDay<Event extends EventFixture>(
  event: Event,
  startDate: number,
  dates: DateTimeService,
): Event {
  return withTimesOnStartDay({ ...event, startDate }, dates, true);
}

/** What of one event can be given to all events that were made with it. Each keeps how long before it people meet. */
const shared = [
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

/** Each match has a team of its own, and its title is the opponent, who is another one each time. */
const ofMatch = ['title', 'contactLabelIds'];
const places = ['locationAddress', 'matchLocation'];

type Sided = Pick<EventFixture, 'eventType' | 'homeFixture'>;

/** Whether a change of one event is also for another: the place of a match at home isn't that of one away. */
export const isSharedBy = (event: Sided, other: Sided) => (name: string) => {
  if (!shared.includes(name)) return false;
  if (event.eventType !== 'Fixture') return true;
  const sides = [event.homeFixture, other.homeFixture];
  const isElsewhere = sides.includes('Home') && sides.includes('Away');
  return !ofMatch.includes(name) && !(isElsewhere && places.includes(name));
};

/** Whether the event has another start, and lasts as long as before. */
function lastsAsLong(known: EventFixture, event: EventFixture, dates: DateTimeService): boolean {
  const moved = { ...known, ...movedTo(known, event.startDate, dates) };
  return { ...moved, ...startingAt(moved, event.matchTime, dates) }.endDate === event.endDate;
}

/**
 * The change that was made to one event, `known` as it was before, for another of the same batch: on its own day, with
 * what else it has of its own.
 */
export function sameChangeFor(
  other: EventFixture,
  event: EventFixture,
  edits: EventEdits,
  dates: DateTimeService,
  known: EventFixture,
): Change {
  const keepsLength = 'matchTime' in edits && lastsAsLong(known, event, dates);
  const changed = Object.keys(edits)
    .filter(isSharedBy(event, other))
    .filter((name) => !(keepsLength && name === 'endDate'));
  const own: EventFixture = {
    ...onDay(event, other.startDate, dates),
    responseOptions: { ...other.responseOptions, ...edits.responseOptions },
    publishOptions: { ...other.publishOptions, ...edits.publishOptions },
  };
  const { meetTime, endDate } = startingAt(other, own.matchTime, dates);
  const meetsAnew = changed.includes('matchTime') && own.matchTime > 0 && meetTime !== undefined;
  return {
    eventFixtureId: other.eventFixtureId,
    updateFields: {
      ...fieldsOf(own, changed),
      ...(meetsAnew && { meetTime }),
      ...(keepsLength && own.matchTime > 0 && endDate !== undefined && { endDate }),
    },
    ...wholesOf(other, changed),
    ...(changed.includes('contactLabelIds') && {
      contactLabelIds: event.contactLabelIds,
      includeSubContactLabels: false,
    }),
    sendPrompts: false,
  };
}
