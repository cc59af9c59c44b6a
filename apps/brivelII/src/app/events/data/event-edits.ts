import type { DateTimeService } from '@app/platform/data/date-time.service';
import { hasAllSections, isNewMemberGroup } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { mergeResult, mergeStatistics } from '@common/scores';
import { MINUTE_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { withTimesOnStartDay } from './event-times';

/** What a person has changed of an event, and not saved yet. */
export type EventEdits = Partial<EventFixture>;

export type EventTime = 'matchTime' | 'meetTime' | 'endDate';

const HALF_HOUR = 30 * MINUTE_MS;

/** The event with the changes over it. What others change meanwhile shows through, also within the options. */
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

/** Without what is again as everybody has it. */
export function realEdits(stored: EventFixture, edits: EventEdits): EventEdits {
  const edited = withEdits(stored, edits);
  const names = Object.keys(edits) as (keyof EventFixture)[];
  const left = names.filter((name) => !isDeepEqual(edited[name], stored[name]));
  return Object.fromEntries(left.map((name) => [name, edits[name]]));
}

const optionsOf = ['responseOptions', 'publishOptions'] as const;
const durations = ['firstPromptDuration', 'finalPromptDuration'] as const;
const lists = ['contactLabelIds', 'stripeProductIds'] as const;

/**
 * Whom a person has chosen to invite. With the last section come the new members, who are in no section yet; they can be
 * taken out again.
 */
export function withNewMembers(
  chosen: number[],
  before: readonly number[],
  labels: readonly ContactLabel[],
): number[] {
  if (!hasAllSections(chosen, labels) || hasAllSections(before, labels)) return chosen;
  const newMemberGroups = labels.filter(isNewMemberGroup).map(({ contactLabelId }) => contactLabelId);
  return [...new Set([...chosen, ...newMemberGroups])];
}

/** What somebody changed in the settings: the options that they left alone may be changed by others meanwhile. */
export function settingEdits(before: EventFixture, after: EventFixture): EventEdits {
  const edits: EventEdits = {};
  for (const name of durations) {
    if (before[name] !== after[name]) {
      edits[name] = after[name];
    }
  }
  for (const name of optionsOf) {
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

/** The changes over what others have just made of the event: what they added to its lists or took out stays so. */
export function rebased(edits: EventEdits, before: EventFixture, after: EventFixture): EventEdits {
  const moved = { ...edits };
  for (const name of lists) {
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

export type Missing = 'opponent' | 'title' | 'teams' | 'price';

/** Of a match on a day that was only kept free nobody knows the opponent yet. */
export const isOpenMatch = ({ eventFixtureId, eventType, opponent }: EventFixture): boolean =>
  eventFixtureId > 0 && eventType === 'Fixture' && !opponent.trim();

/**
 * What an event still needs before it can be saved; `known` is how everybody has it. `isSold` is one for which people
 * shall pay.
 */
export function missingIn(event: EventFixture, known: EventFixture, isSold: boolean): Missing | undefined {
  const { eventType, opponent, title, contactLabelIds } = event;
  const isMatch = eventType === 'Fixture';
  if (isMatch && !opponent.trim() && !isOpenMatch(known)) return 'opponent';
  if (!title.trim()) return 'title';
  if (!contactLabelIds.length) return 'teams';

  // Older events may sell places without a ticket. They can still be changed otherwise.
  const isAsBefore = hasUnpricedPlaces(known) && known.spacesAvailable === event.spacesAvailable;
  return !isMatch && isSold && !event.stripeProductIds?.length && !isAsBefore ? 'price' : undefined;
}

const hasUnpricedPlaces = ({ spacesAvailable, stripeProductIds }: EventFixture): boolean =>
  !!spacesAvailable && !stripeProductIds?.length;

/** The first value of a time that isn't set. */
export function firstTime(event: EventFixture, field: EventTime, dates: DateTimeService): number {
  const { matchTime, startDate } = event;
  if (matchTime > 0 && field === 'meetTime') return matchTime - HALF_HOUR;
  if (matchTime > 0 && field === 'endDate') return matchTime + HALF_HOUR;
  return dates.fromMillis(startDate).set({ hour: 12, minute: 0, second: 0, millisecond: 0 }).toMillis();
}

/** "HH:mm" on the day of the event; undefined for what is no time. */
export function timeOnDay(startDate: number, text: string, dates: DateTimeService): number | undefined {
  const [, hour, minute] = /^(\d{2}):(\d{2})$/.exec(text)?.map(Number) ?? [];
  if (hour === undefined || minute === undefined) return undefined;
  return dates.fromMillis(startDate).startOf('day').set({ hour, minute }).toMillis();
}

/** Another start. People meet as long before it as they would have, and it lasts as long. */
export function startingAt(event: EventFixture, start: number, dates: DateTimeService): EventEdits {
  const { startDate, matchTime, meetTime = -1, endDate = -1 } = event;
  if (!(matchTime > 0)) return { matchTime: start };
  const later = start - matchTime;
  // What goes on after midnight has its end on the day of its start, too.
  const ends = endDate > 0 && withTimesOnStartDay({ startDate, endDate: endDate + later }, dates, true);
  return {
    matchTime: start,
    ...(meetTime > 0 && { meetTime: meetTime + later }),
    ...(ends && { endDate: ends.endDate }),
  };
}

/** Another day, to which the times move along. */
export function movedTo(event: EventFixture, startDate: number, dates: DateTimeService): EventEdits {
  const { matchTime, meetTime, endDate } = withTimesOnStartDay({ ...event, startDate }, dates, true);
  return {
    startDate,
    ...(matchTime !== event.matchTime && { matchTime }),
    ...(meetTime !== event.meetTime && { meetTime }),
    ...(endDate !== event.endDate && { endDate }),
  };
}

/** Without the day, and the times that only went along with it: the rest can be given to other events as well. */
export function besidesDay(stored: EventFixture, edits: EventEdits, dates: DateTimeService): EventEdits {
  const along = new Map(Object.entries(movedTo(stored, edits.startDate ?? stored.startDate, dates)));
  return Object.fromEntries(Object.entries(edits).filter(([name, value]) => along.get(name) !== value));
}

/** What somebody would see on the card or in the form if it changed. */
const shown: (keyof EventFixture)[] = [
  ...(['title', 'opponent', 'startDate', 'matchTime', 'meetTime', 'endDate', 'homeFixture'] as const),
  ...(['locationAddress', 'matchLocation', 'kit', 'notes', 'imageUrl', 'competitionId'] as const),
  ...(['contactLabelIds', 'stripeProductIds', 'spacesAvailable', 'responseOptions'] as const),
  ...(['publishOptions', 'cancelledDate', 'homeScore', 'awayScore'] as const),
];

/** The names of what differs between two versions of an event. */
export function differences(before: EventFixture, after: EventFixture): (keyof EventFixture)[] {
  const text = (value: unknown) => JSON.stringify(value ?? null);
  return shown.filter((name) => text(before[name]) !== text(after[name]));
}
