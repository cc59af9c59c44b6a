import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';
import { editsForNewStart } from './event-edits';
import { withTimesOnStartDay } from './event-times';

/** A detail of a match that differs on the league's platform. */
export interface PlatformChange {
  type: 'date' | 'time' | 'venue';
  /** Midnight of the day, a time such as "14:30", or the name of a venue. */
  previous: number | string | undefined;
  update: number | string;
}

/**
 * Compares the match with the platform: the date as "dd/MM/yyyy", the time as "HH:mm", and the name of the ground. Any
 * of them may be missing.
 */
export function differencesOnPlatform(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'locationAddress'>,
  { date = '', time = '', ground = '' }: { date?: string; time?: string; ground?: string },
  dates: DateTimeService,
): PlatformChange[] {
  const differences = [
    dateDifference(event.startDate, date, dates),
    timeDifference(event.matchTime, time, dates),
    venueDifference(event.locationAddress?.venueName ?? '', ground),
  ];
  return differences.filter((difference) => difference !== undefined);
}

function dateDifference(
  startDate: number,
  platformDate: string,
  dates: DateTimeService,
): PlatformChange | undefined {
  const currentDay = dates.fromMillis(startDate).startOf('day').toMillis();
  const platformDay = dates.fromFormat(platformDate, 'dd/MM/yyyy');
  if (!platformDay.isValid || platformDay.toMillis() === currentDay) return undefined;
  return { type: 'date', previous: currentDay, update: platformDay.toMillis() };
}

function timeDifference(
  matchTime: number,
  platformTime: string,
  dates: DateTimeService,
): PlatformChange | undefined {
  const currentTime = matchTime > 0 ? dates.fromMillis(matchTime).toFormat('HH:mm') : undefined;
  const newTime = platformTime.trim();
  const isValidTime = dates.fromFormat(newTime, 'HH:mm').isValid;
  if (!isValidTime || newTime === currentTime) return undefined;
  return { type: 'time', previous: currentTime, update: newTime };
}

function venueDifference(currentVenue: string, platformGround: string): PlatformChange | undefined {
  const newVenue = platformGround.trim();
  if (!newVenue || isSameVenue(currentVenue, newVenue)) return undefined;
  return { type: 'venue', previous: currentVenue || undefined, update: newVenue };
}

/** Whether two names mean the same place, such as "The Green" and "The Green, Tolver". */
export function isSameVenue(venue: string, otherVenue: string): boolean {
  const name = lettersAndDigits(venue);
  const otherName = lettersAndDigits(otherVenue);
  if (!name || !otherName) return false;
  return name.includes(otherName) || otherName.includes(name);
}

export const lettersAndDigits = (text: string) => text.toLowerCase().replace(/[^\p{L}\d]/gu, '');

/**
 * The fields that change when a match moves to another day. It keeps its time of day, and its reminders are sent as
 * long before it as planned.
 */
export function fieldsForNewDay(
  event: EventFixture,
  startDate: number,
  dates: DateTimeService,
): Partial<EventFixture> {
  const movedEvent = withTimesOnStartDay({ ...event, startDate }, dates);
  const { matchTime, meetTime, endDate } = movedEvent;
  const { firstPrompt, finalPrompt } = event;
  const movedReminder = (reminderTime: number) => startDate - (event.startDate - reminderTime);
  const fields: Partial<EventFixture> = { startDate };
  if (firstPrompt && firstPrompt > 0) {
    fields.firstPrompt = movedReminder(firstPrompt);
  }
  if (finalPrompt && finalPrompt > 0) {
    fields.finalPrompt = movedReminder(finalPrompt);
  }
  if (matchTime > 1) {
    fields.matchTime = matchTime;
  }
  if (meetTime > 1) {
    fields.meetTime = meetTime;
  }
  if (endDate && endDate > 1) {
    fields.endDate = endDate;
  }
  return fields;
}

/** The fields that change when a match gets another time. The meeting time and the end move with it. */
export function fieldsForNewTime(
  event: EventFixture,
  newTime: string,
  dates: DateTimeService,
): Partial<EventFixture> {
  const { hour, minute } = dates.fromFormat(newTime, 'HH:mm');
  const startOfDay = dates.fromMillis(event.startDate).startOf('day');
  const matchTime = startOfDay.set({ hour, minute }).toMillis();
  const hadMatchTime = event.matchTime > 0;
  if (hadMatchTime) return editsForNewStart(event, matchTime, dates);

  const hasMeetTime = event.meetTime > 0;
  if (!hasMeetTime) return { matchTime };

  const { meetTime } = withTimesOnStartDay(event, dates);
  return { matchTime, meetTime };
}

/** Turns the name of a platform into the form that messages use, such as "Full--time". */
export function camelCaseToCapitalizedHyphenated(text: string): string {
  return text
    .replace(/([a-z])([A-Z])/g, '$1-$2')
    .replace(/([A-Z])/g, '-$1')
    .toLowerCase()
    .replace(/^-/, '')
    .replace(/(^|\s)(\S)/g, (letter) => letter.toUpperCase());
}
