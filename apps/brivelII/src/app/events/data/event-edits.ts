import type { DateTimeService } from '@app/platform/data/date-time.service';
import { hasAllSections, isNewMemberGroup } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { mergeResult, mergeStatistics } from '@common/scores';
import { MINUTE_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { withTimesOnStartDay } from './event-times';

/** The fields of an event that a person has changed, but not saved yet. */
export type EventEdits = Partial<EventFixture>;

export type EventTime = 'matchTime' | 'meetTime' | 'endDate';

const HALF_HOUR = 30 * MINUTE_MS;

/** The event with a person's unsaved changes. All other fields and options show what others have changed meanwhile. */
export function withEdits(event: EventFixture, edits: EventEdits): EventFixture {
  return {
    ...event,
    ...edits,
    ...(edits.responseOptions && {
      responseOptions: { ...event.responseOptions, ...edits.responseOptions },
    }),
    ...(edits.publishOptions && { publishOptions: { ...event.publishOptions, ...edits.publishOptions } }),
  };
}

/** Drops the changes that make no difference to the stored event any more. */
export function withoutRevertedEdits(stored: EventFixture, edits: EventEdits): EventEdits {
  const edited = withEdits(stored, edits);
  const names = Object.keys(edits) as (keyof EventFixture)[];
  const left = names.filter((name) => !isDeepEqual(edited[name], stored[name]));
  return Object.fromEntries(left.map((name) => [name, edits[name]]));
}

const optionFields = ['responseOptions', 'publishOptions'] as const;
const reminderFields = ['firstPromptDuration', 'finalPromptDuration'] as const;
const idListFields = ['contactLabelIds', 'stripeProductIds'] as const;

/**
 * Adds the new members, who are in no section yet, when a person has just chosen the last section. They can be removed
 * again.
 */
export function includeNewMembers(
  chosen: number[],
  before: readonly number[],
  labels: readonly ContactLabel[],
): number[] {
  if (!hasAllSections(chosen, labels) || hasAllSections(before, labels)) return chosen;
  const newMemberGroups = labels.filter(isNewMemberGroup).map(({ contactLabelId }) => contactLabelId);
  return [...new Set([...chosen, ...newMemberGroups])];
}

/** The settings that a person has changed. The others are left out, because somebody else may change them meanwhile. */
export function changedSettings(before: EventFixture, after: EventFixture): EventEdits {
  const edits: EventEdits = {};
  for (const name of reminderFields) {
    if (before[name] !== after[name]) {
      edits[name] = after[name];
    }
  }
  for (const name of optionFields) {
    const known = new Map(Object.entries(before[name] ?? {}));
    const changed = Object.entries(after[name] ?? {}).filter(
      ([key, value]) => !isDeepEqual(value, known.get(key)),
    );
    if (changed.length) {
      edits[name] = Object.fromEntries(changed);
    }
  }
  return edits;
}

/**
 * Adapts a person's unsaved changes to a newer version of the event. What others added to its lists or removed from
 * them stays that way.
 */
export function editsForNewerVersion(
  edits: EventEdits,
  before: EventFixture,
  after: EventFixture,
): EventEdits {
  const moved = { ...edits };
  for (const name of idListFields) {
    const [own, known = [], now = []] = [edits[name], before[name], after[name]];
    if (!own || isDeepEqual(known, now)) continue;
    const added = own.filter((id) => !known.includes(id) && !now.includes(id));
    moved[name] = [...now.filter((id) => own.includes(id) || !known.includes(id)), ...added];
  }
  const result = mergeResult(after, before, { ...before, ...edits });
  for (const name of ['homeScore', 'awayScore', 'homeFixture'] as const) {
    if (isDeepEqual(result[name], after[name])) {
      delete moved[name];
    } else {
      Object.assign(moved, { [name]: result[name] });
    }
  }
  const [noted = [], known = []] = [after.statistics, before.statistics];
  if (edits.statistics && !isDeepEqual(known, noted)) {
    moved.statistics = mergeStatistics(noted, known, edits.statistics);
  }
  return moved;
}

export type MissingField = 'opponent' | 'title' | 'teams' | 'price';

/** Whether this match only keeps a day free, so that its opponent isn't known yet. */
export const lacksOpponent = ({ eventFixtureId, eventType, opponent }: EventFixture): boolean =>
  eventFixtureId > 0 && eventType === 'Fixture' && !opponent.trim();

/**
 * The first thing that an event still needs before it can be saved. `known` is the stored event, and `isSold` says
 * whether people have to pay for it.
 */
export function firstMissingField(
  event: EventFixture,
  known: EventFixture,
  isSold: boolean,
): MissingField | undefined {
  const { eventType, opponent, title, contactLabelIds } = event;
  const isMatch = eventType === 'Fixture';
  if (isMatch && !opponent.trim() && !lacksOpponent(known)) return 'opponent';
  if (!title.trim()) return 'title';
  if (!contactLabelIds.length) return 'teams';

  // Older events may sell places without a ticket. Their other fields can still be changed.
  const isAsBefore = hasUnpricedPlaces(known) && known.spacesAvailable === event.spacesAvailable;
  return !isMatch && isSold && !event.stripeProductIds?.length && !isAsBefore ? 'price' : undefined;
}

const hasUnpricedPlaces = ({ spacesAvailable, stripeProductIds }: EventFixture): boolean =>
  !!spacesAvailable && !stripeProductIds?.length;

/** The suggestion for a time that isn't set yet. */
export function suggestedTime(event: EventFixture, field: EventTime, dates: DateTimeService): number {
  const { matchTime, startDate } = event;
  if (matchTime > 0 && field === 'meetTime') return matchTime - HALF_HOUR;
  if (matchTime > 0 && field === 'endDate') return matchTime + HALF_HOUR;
  return dates.fromMillis(startDate).set({ hour: 12, minute: 0, second: 0, millisecond: 0 }).toMillis();
}

/** Reads a time such as "14:30" on the day of the event. Returns undefined if the text isn't a time. */
export function parseTimeOnDay(startDate: number, text: string, dates: DateTimeService): number | undefined {
  const [, hour, minute] = /^(\d{2}):(\d{2})$/.exec(text)?.map(Number) ?? [];
  if (hour === undefined || minute === undefined) return undefined;
  return dates.fromMillis(startDate).startOf('day').set({ hour, minute }).toMillis();
}

/** The changes that give an event another start. The meeting time and the end move by the same amount. */
export function editsForNewStart(event: EventFixture, start: number, dates: DateTimeService): EventEdits {
  const { startDate, matchTime, meetTime = -1, endDate = -1 } = event;
  if (!(matchTime > 0)) return { matchTime: start };
  const later = start - matchTime;
  // An event that ends after midnight also stores its end on the day of its start.
  const ends = endDate > 0 && withTimesOnStartDay({ startDate, endDate: endDate + later }, dates, true);
  return {
    matchTime: start,
    ...(meetTime > 0 && { meetTime: meetTime + later }),
    ...(ends && { endDate: ends.endDate }),
  };
}

/** The changes that move an event and its times to another day. */
export function editsForNewDay(event: EventFixture, startDate: number, dates: DateTimeService): EventEdits {
  const { matchTime, meetTime, endDate } = withTimesOnStartDay({ ...event, startDate }, dates, true);
  return {
    startDate,
    ...(matchTime !== event.matchTime && { matchTime }),
    ...(meetTime !== event.meetTime && { meetTime }),
    ...(endDate !== event.endDate && { endDate }),
  };
}

/**
 * Drops the day from the changes, and the times that only moved with it. The rest can also be applied to other events.
 */
export function editsBesidesDay(stored: EventFixture, edits: EventEdits, dates: DateTimeService): EventEdits {
  const along = new Map(Object.entries(editsForNewDay(stored, edits.startDate ?? stored.startDate, dates)));
  return Object.fromEntries(Object.entries(edits).filter(([name, value]) => along.get(name) !== value));
}

/** The fields whose changes can be seen on the event's card or in its form. */
const visibleFields: (keyof EventFixture)[] = [
  ...(['title', 'opponent', 'startDate', 'matchTime', 'meetTime', 'endDate', 'homeFixture'] as const),
  ...(['locationAddress', 'matchLocation', 'kit', 'notes', 'imageUrl', 'competitionId'] as const),
  ...(['contactLabelIds', 'stripeProductIds', 'spacesAvailable', 'responseOptions'] as const),
  ...(['publishOptions', 'cancelledDate', 'homeScore', 'awayScore'] as const),
];

/** The visible fields that differ between two versions of an event. */
export function changedVisibleFields(before: EventFixture, after: EventFixture): (keyof EventFixture)[] {
  const text = (value: unknown) => JSON.stringify(value ?? null);
  return visibleFields.filter((name) => text(before[name]) !== text(after[name]));
}
