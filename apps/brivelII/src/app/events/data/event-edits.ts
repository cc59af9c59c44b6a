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
  const edited = { ...event, ...edits };
  if (edits.responseOptions) {
    edited.responseOptions = { ...event.responseOptions, ...edits.responseOptions };
  }
  if (edits.publishOptions) {
    edited.publishOptions = { ...event.publishOptions, ...edits.publishOptions };
  }
  return edited;
}

/** Leaves out the changes after which the event is the same as the stored one, because the person has undone them. */
export function withoutRevertedEdits(stored: EventFixture, edits: EventEdits): EventEdits {
  const edited = withEdits(stored, edits);
  const editedFields = Object.keys(edits) as (keyof EventFixture)[];
  const changedFields = editedFields.filter((name) => !isDeepEqual(edited[name], stored[name]));
  return Object.fromEntries(changedFields.map((name) => [name, edits[name]]));
}

const optionFields = ['responseOptions', 'publishOptions'] as const;
const reminderFields = ['firstPromptDuration', 'finalPromptDuration'] as const;
const idListFields = ['contactLabelIds', 'stripeProductIds'] as const;

/**
 * Returns the chosen groups. When a person has just chosen the last of the club's sections, the group of new members is
 * added, because they are in no section yet. The person can remove it again.
 */
export function includeNewMembers(
  chosenIds: number[],
  previousIds: readonly number[],
  labels: readonly ContactLabel[],
): number[] {
  const hasJustChosenAll = hasAllSections(chosenIds, labels) && !hasAllSections(previousIds, labels);
  if (!hasJustChosenAll) return chosenIds;

  const newMemberGroupIds = labels.filter(isNewMemberGroup).map(({ contactLabelId }) => contactLabelId);
  return [...new Set([...chosenIds, ...newMemberGroupIds])];
}

/** The settings that a person has changed. Unchanged ones are left out, because somebody else may be changing them. */
export function changedSettings(before: EventFixture, after: EventFixture): EventEdits {
  const edits: EventEdits = {};
  for (const name of reminderFields) {
    if (before[name] !== after[name]) {
      edits[name] = after[name];
    }
  }
  for (const name of optionFields) {
    const previousOptions = new Map(Object.entries(before[name] ?? {}));
    const changedOptions = Object.entries(after[name] ?? {}).filter(
      ([key, value]) => !isDeepEqual(value, previousOptions.get(key)),
    );
    if (changedOptions.length) {
      edits[name] = Object.fromEntries(changedOptions);
    }
  }
  return edits;
}

/**
 * Adapts a person's unsaved changes to a newer version of the event, so that saving them doesn't undo what others have
 * changed in its lists, its result and its statistics.
 */
export function editsForNewerVersion(
  edits: EventEdits,
  before: EventFixture,
  after: EventFixture,
): EventEdits {
  const adapted = { ...edits };
  for (const name of idListFields) {
    const editedIds = edits[name];
    if (editedIds) {
      adapted[name] = mergeIds(editedIds, before[name] ?? [], after[name] ?? []);
    }
  }
  const result = mergeResult(after, before, { ...before, ...edits });
  for (const name of ['homeScore', 'awayScore', 'homeFixture'] as const) {
    const isUnchanged = isDeepEqual(result[name], after[name]);
    if (isUnchanged) {
      delete adapted[name];
    } else {
      Object.assign(adapted, { [name]: result[name] });
    }
  }
  const previousStatistics = before.statistics ?? [];
  const newStatistics = after.statistics ?? [];
  if (edits.statistics && !isDeepEqual(previousStatistics, newStatistics)) {
    adapted.statistics = mergeStatistics(newStatistics, previousStatistics, edits.statistics);
  }
  return adapted;
}

/** Merges the person's version of a list with the newer version of others. Both began with the ids in `before`. */
function mergeIds(edited: number[], before: number[], newer: number[]): number[] {
  if (isDeepEqual(before, newer)) return edited;

  const remaining = newer.filter((id) => edited.includes(id) || !before.includes(id));
  const added = edited.filter((id) => !before.includes(id) && !newer.includes(id));
  return [...remaining, ...added];
}

export type MissingField = 'opponent' | 'title' | 'teams' | 'price';

/** Whether this is a match that was saved without an opponent, to keep its day free. */
export const lacksOpponent = ({ eventFixtureId, eventType, opponent }: EventFixture): boolean =>
  eventFixtureId > 0 && eventType === 'Fixture' && !opponent.trim();

/**
 * The first thing that an event still needs before it can be saved. `isSold` says whether people have to pay for the
 * event.
 */
export function firstMissingField(
  event: EventFixture,
  stored: EventFixture,
  isSold: boolean,
): MissingField | undefined {
  const isMatch = event.eventType === 'Fixture';
  const needsOpponent = isMatch && !lacksOpponent(stored);
  if (needsOpponent && !event.opponent.trim()) return 'opponent';
  if (!event.title.trim()) return 'title';
  if (!event.contactLabelIds.length) return 'teams';

  // Older events may sell places without a ticket. Their other fields can still be changed.
  const hadUnpricedPlaces = hasUnpricedPlaces(stored) && stored.spacesAvailable === event.spacesAvailable;
  const needsPrice = !isMatch && isSold && !hadUnpricedPlaces;
  return needsPrice && !event.stripeProductIds?.length ? 'price' : undefined;
}

const hasUnpricedPlaces = ({ spacesAvailable, stripeProductIds }: EventFixture): boolean =>
  !!spacesAvailable && !stripeProductIds?.length;

/** The suggestion for a time that isn't set yet. */
export function suggestedTime(event: EventFixture, field: EventTime, dates: DateTimeService): number {
  const { matchTime, startDate } = event;
  const hasStart = matchTime > 0;
  if (hasStart && field === 'meetTime') return matchTime - HALF_HOUR;
  if (hasStart && field === 'endDate') return matchTime + HALF_HOUR;

  const noon = dates.fromMillis(startDate).set({ hour: 12, minute: 0, second: 0, millisecond: 0 });
  return noon.toMillis();
}

/** Reads a time such as "14:30" on the day of the event. Returns undefined if the text isn't a time. */
export function parseTimeOnDay(startDate: number, text: string, dates: DateTimeService): number | undefined {
  const digits = /^(\d{2}):(\d{2})$/.exec(text);
  if (!digits) return undefined;

  const [hour, minute] = [Number(digits[1]), Number(digits[2])];
  return dates.fromMillis(startDate).startOf('day').set({ hour, minute }).toMillis();
}

/** The changes that give an event another start. The meeting time and the end move by the same amount. */
export function editsForNewStart(event: EventFixture, newStart: number, dates: DateTimeService): EventEdits {
  const { startDate, matchTime, meetTime = -1, endDate = -1 } = event;
  const edits: EventEdits = { matchTime: newStart };
  const hadStart = matchTime > 0;
  if (!hadStart) return edits;

  const difference = newStart - matchTime;
  if (meetTime > 0) {
    edits.meetTime = meetTime + difference;
  }
  if (endDate > 0) {
    // An event that ends after midnight also stores its end on the day of its start.
    const movedEnd = { startDate, endDate: endDate + difference };
    edits.endDate = withTimesOnStartDay(movedEnd, dates).endDate;
  }
  return edits;
}

/** The changes that move an event and its times to another day. */
export function editsForNewDay(event: EventFixture, startDate: number, dates: DateTimeService): EventEdits {
  const moved = withTimesOnStartDay({ ...event, startDate }, dates);
  const edits: EventEdits = { startDate };
  for (const field of ['matchTime', 'meetTime', 'endDate'] as const) {
    if (moved[field] !== event[field]) {
      edits[field] = moved[field];
    }
  }
  return edits;
}

/** Leaves out the new day, and the times that only moved with it. The other changes can also be applied to other events. */
export function editsBesidesDay(stored: EventFixture, edits: EventEdits, dates: DateTimeService): EventEdits {
  const newDay = edits.startDate ?? stored.startDate;
  const dayEdits = new Map(Object.entries(editsForNewDay(stored, newDay, dates)));
  const otherEdits = Object.entries(edits).filter(([name, value]) => dayEdits.get(name) !== value);
  return Object.fromEntries(otherEdits);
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
  const asJson = (value: unknown) => JSON.stringify(value ?? null);
  return visibleFields.filter((name) => asJson(before[name]) !== asJson(after[name]));
}
