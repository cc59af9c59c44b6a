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
  {
    startDate,
    matchTime,
    locationAddress,
  }: Pick<EventFixture, 'startDate' | 'matchTime' | 'locationAddress'>,
  { date = '', time = '', ground = '' }: { date?: string; time?: string; ground?: string },
  dates: DateTimeService,
): PlatformChange[] {
  const changes: PlatformChange[] = [];
  const [day, previous] = [dates.fromFormat(date, 'dd/MM/yyyy'), dates.fromMillis(startDate).startOf('day')];
  if (day.isValid && +day !== +previous) {
    changes.push({ type: 'date', previous: +previous, update: +day });
  }
  const known = matchTime > 0 ? dates.fromMillis(matchTime).toFormat('HH:mm') : undefined;
  const update = time.trim();
  if (dates.fromFormat(update, 'HH:mm').isValid && update !== known) {
    changes.push({ type: 'time', previous: known, update });
  }
  const venue = locationAddress?.venueName;
  if (ground.trim() && !isSameVenue(venue ?? '', ground)) {
    changes.push({ type: 'venue', previous: venue || undefined, update: ground.trim() });
  }
  return changes;
}

/** Whether two names mean the same place, such as "The Green" and "The Green, Tolver". */
export function isSameVenue(venue: string, ground: string): boolean {
  const [one, other] = [venue, ground].map((name) => name.toLowerCase().replace(/[^\p{L}\d]/gu, ''));
  return !!one && !!other && (one.includes(other) || other.includes(one));
}

/**
 * The fields that change when a match moves to another day. It keeps its time of day, and its reminders are sent as
 * long before it as planned.
 */
export function fieldsForNewDay(
  event: EventFixture,
  startDate: number,
  dates: DateTimeService,
): Partial<EventFixture> {
  const { matchTime, meetTime, endDate } = withTimesOnStartDay({ ...event, startDate }, dates, true);
  const { firstPrompt, finalPrompt } = event;
  const moved = (prompt: number) => startDate - (event.startDate - prompt);
  return {
    startDate,
    ...(firstPrompt && firstPrompt > 0 && { firstPrompt: moved(firstPrompt) }),
    ...(finalPrompt && finalPrompt > 0 && { finalPrompt: moved(finalPrompt) }),
    ...(matchTime > 1 && { matchTime }),
    ...(meetTime > 1 && { meetTime }),
    ...((endDate ?? -1) > 1 && { endDate }),
  };
}

/** The fields that change when a match gets another time. The meeting time and the end move with it. */
export function fieldsForNewTime(
  event: EventFixture,
  time: string,
  dates: DateTimeService,
): Partial<EventFixture> {
  const { hour, minute } = dates.fromFormat(time, 'HH:mm');
  const matchTime = +dates.fromMillis(event.startDate).startOf('day').set({ hour, minute });
  if (event.matchTime > 0) return editsForNewStart(event, matchTime, dates);
  if (!(event.meetTime > 0)) return { matchTime };

  const { meetTime } = withTimesOnStartDay(event, dates, true);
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
