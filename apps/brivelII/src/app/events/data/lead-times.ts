import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';

export type DeadlineUnit = typeof HOUR_MS | typeof DAY_MS;

export interface Deadline {
  count: number;
  unit: DeadlineUnit;
}

/** How long before an event people can be reminded of it. */
const reminderDurations = [0, 1, 2, 3, 4, 5, 6, 7, 10, 14, 21, 28].map((days) => days * DAY_MS);

/** The choices for a reminder, as times before the event. They include the current choice. 0 means no reminder. */
export function reminderChoices(currentDuration: number): { time: number; days: number }[] {
  const durations = new Set([...reminderDurations, Math.max(0, currentDuration)]);
  return [...durations]
    .sort((a, b) => a - b)
    .map((duration) => ({ time: duration, days: Math.round(duration / DAY_MS) }));
}

/** The deadline for answers. Undefined if there is none. */
export function answerDeadlineOf({
  responseOptions,
}: Pick<EventFixture, 'responseOptions'>): Deadline | undefined {
  const deadlineMs = responseOptions?.availabilityDeadline ?? 0;
  if (!(deadlineMs > 0)) return undefined;

  const isInWholeDays = deadlineMs % DAY_MS === 0;
  const unit = isInWholeDays ? DAY_MS : HOUR_MS;
  return { count: Math.round(deadlineMs / unit), unit };
}

/** The deadline in milliseconds before the start. Undefined if it isn't a whole number of days or hours. */
export function deadlineInMs({ count, unit }: Deadline): number | undefined {
  return Number.isInteger(count) && count > 0 ? count * unit : undefined;
}

/** Adds the reminders as times before the start, because the form edits them in this way. */
export function withReminderDurations<Event extends EventFixture>(event: Event): Event {
  const durationOf = (reminderTime?: number | null, knownDuration?: number | null) => {
    if (knownDuration) return knownDuration;
    return reminderTime && reminderTime > 0 ? Math.max(0, event.startDate - reminderTime) : 0;
  };
  return {
    ...event,
    firstPromptDuration: durationOf(event.firstPrompt, event.firstPromptDuration),
    finalPromptDuration: durationOf(event.finalPrompt, event.finalPromptDuration),
  };
}
