import { eventEnd, eventStart, isCancelled, isExistingEvent } from '@common/events';
import { websiteLanguage } from '@common/site-pages';
import { HOUR_MS } from '@common/time';
import { DateTime } from 'luxon';
import { randomUUID } from 'node:crypto';
import { areaState } from '../area-state';
import { FileResponse, refuseUnless, type Paths, type Session } from '../handlers';
import type { Language } from '../letters';
import type { StoredClub, World } from '../world';
import { eventsOf, type StoredEvent } from './state';

const CALENDARS_FOLDER = '/brivel/calendars/';
const DEFAULT_EVENT_DURATION_MS = 2 * HOUR_MS;
const MAX_BYTES_PER_LINE = 75;

/** A team’s calendar that somebody has added to their own calendar program. */
interface SubscribedCalendar {
  club: string;
  teamId: number;
  userId: number;
  /** The credential that the owner’s devices shared at that time. It changes when the owner is signed out everywhere. */
  sharedCredential: string;
}

/**
 * The calendars by the name of their file. Calendar programs can’t sign in, so each file has a random name that only
 * its owner knows.
 */
const subscribedCalendarsOf = areaState(() => new Map<string, SubscribedCalendar>());

/** Returns the address of a team’s calendar for somebody’s calendar program, or undefined if the team has no events. */
export function createCalendarUrl({ world, club, userId }: Session, teamId: number): string | undefined {
  if (!publishedEventsOf(world, club, teamId).length) return undefined;

  const fileName = findCurrentFile(world, { teamId, userId }) ?? `${randomUUID()}.ics`;
  const sharedCredential = world.sharedCredentialOf(userId);
  subscribedCalendarsOf(world).set(fileName, { club, teamId, userId, sharedCredential });
  return CALENDARS_FOLDER + fileName;
}

/** The name of the file with which somebody gets a team’s events. Undefined if they have none, or if it has ended. */
function findCurrentFile(
  world: World,
  { teamId, userId }: Pick<SubscribedCalendar, 'teamId' | 'userId'>,
): string | undefined {
  const [fileName] =
    [...subscribedCalendarsOf(world)].find(
      ([, calendar]) =>
        calendar.teamId === teamId && calendar.userId === userId && !hasEnded(world, calendar),
    ) ?? [];
  return fileName;
}

/**
 * Whether the owner has been signed out on all other devices since. Somebody else, such as a former partner, may have
 * the calendar on their phone, and mustn’t learn any more where the team plays.
 */
const hasEnded = (world: World, { userId, sharedCredential }: SubscribedCalendar): boolean =>
  sharedCredential !== world.sharedCredentialOf(userId);

/**
 * Whether the owner of a calendar file may still see the team. People who have left the team mustn’t go on reading its
 * events.
 */
function canOwnerSeeTeam(world: World, { club, teamId, userId }: SubscribedCalendar): boolean {
  const owner = world.membership(club, userId);
  if (!owner || owner.waiting) return false;

  const isFamilyOnTeam = world.members(club).some(({ userAccountId, guardianIds, roles, waiting }) => {
    const isFamily = userAccountId === userId || guardianIds.includes(userId);
    return isFamily && !waiting && roles.some((role) => role.teamId === teamId);
  });
  return isFamilyOnTeam || world.canManageTeam(club, userId, teamId);
}

export const calendarPaths = (world: World): Paths => ({
  [`GET ${CALENDARS_FOLDER}` as const]: ({ subpath: fileName }) => {
    const calendar = subscribedCalendarsOf(world).get(fileName);
    refuseUnless(calendar && canOwnerSeeTeam(world, calendar), 'We can’t find this calendar');

    const teamName = world.teams.get(calendar.teamId)?.name ?? '';
    const lines = calendarLines(world, calendar, teamName);
    const text = lines.flatMap(foldLine).join('\r\n') + '\r\n';
    return new FileResponse('text/calendar; charset=utf-8', text, {
      // The team’s name becomes the name of the downloaded file.
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(teamName)}.ics`,
    });
  },
});

function calendarLines(world: World, calendar: SubscribedCalendar, teamName: string): string[] {
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Brivel//Team calendar//EN',
    `X-WR-CALNAME:${escapeText(teamName)}`,
    ...calendarEntries(world, calendar, teamName),
    'END:VCALENDAR',
  ];
}

function calendarEntries(world: World, calendar: SubscribedCalendar, teamName: string): string[] {
  const { club, teamId } = calendar;
  const clubRecord = world.clubs.get(club) as StoredClub;
  if (!hasEnded(world, calendar)) {
    return publishedEventsOf(world, club, teamId).flatMap((event) => eventLines(event, clubRecord));
  }
  // After the owner has added the calendar again, the old one stays empty. Otherwise, it would ask them every day.
  const hasNewCalendar = !!findCurrentFile(world, calendar);
  return hasNewCalendar ? [] : renewalLines(clubRecord, teamName);
}

const renewalTexts: Record<Language, (teamName: string) => string> = {
  en: (teamName) => `To see the events of ${teamName} here, add this calendar again in Brivel`,
  es: (teamName) => `Para ver aquí los eventos de ${teamName}, vuelve a añadir este calendario en Brivel`,
};

/** An entry for today that replaces all events. Without it, the owner’s own calendar would simply stay out of date. */
function renewalLines(club: StoredClub, teamName: string): string[] {
  const now = Date.now();
  const today = DateTime.fromMillis(now, { zone: club.timezone });
  return [
    'BEGIN:VEVENT',
    `UID:renewal@${club.club}.brivel`,
    `DTSTAMP:${formatUtcTime(now)}`,
    `DTSTART;VALUE=DATE:${today.toFormat('yyyyMMdd')}`,
    `SUMMARY:${escapeText(renewalTexts[websiteLanguage(club)](teamName))}`,
    'END:VEVENT',
  ];
}

/** The team’s events, without drafts. */
function publishedEventsOf(world: World, club: string, teamId: number): StoredEvent[] {
  const events = [...eventsOf(world)(club).values()];
  return events.filter((event) => {
    const isPublished = isExistingEvent(event) && !event.publishOptions?.draftEvent;
    return isPublished && event.contactLabelIds.includes(teamId);
  });
}

function eventLines(event: StoredEvent, { club, timezone }: StoredClub): string[] {
  const { eventFixtureId, title, editedDate, locationAddress, matchLocation } = event;
  const lines = [
    'BEGIN:VEVENT',
    `UID:${eventFixtureId}@${club}.brivel`,
    `DTSTAMP:${formatUtcTime(editedDate)}`,
    ...startAndEndLines(event, timezone),
    `SUMMARY:${escapeText(title)}`,
  ];
  const location = [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  if (location) {
    lines.push(`LOCATION:${escapeText(location)}`);
  }
  if (isCancelled(event)) {
    lines.push('STATUS:CANCELLED');
  }
  lines.push('END:VEVENT');
  return lines;
}

/**
 * The start and end of an event. An event without a time takes the whole day. Otherwise, phones would remind people at
 * midnight.
 */
function startAndEndLines(event: StoredEvent, timezone: string): string[] {
  const start = eventStart(event);
  const startDate = DateTime.fromMillis(start, { zone: timezone });
  const isMidnight = startDate.hour === 0 && startDate.minute === 0;
  const hasTime = event.matchTime > 0 || !isMidnight;
  if (!hasTime) {
    return [`DTSTART;VALUE=DATE:${startDate.toFormat('yyyyMMdd')}`];
  }

  const end = endOf(event, timezone) ?? start + DEFAULT_EVENT_DURATION_MS;
  return [`DTSTART:${formatUtcTime(start)}`, `DTEND:${formatUtcTime(end)}`];
}

/**
 * The end of an event. If the event ends after midnight, this adds a calendar day and not 24 hours, because a day has
 * 23 or 25 hours when the clocks change.
 */
function endOf(event: StoredEvent, timezone: string): number | undefined {
  const end = eventEnd(event);
  const { endDate = -1 } = event;
  const endsAfterMidnight = !!end && end !== endDate;
  if (!endsAfterMidnight) return end;

  return DateTime.fromMillis(endDate, { zone: timezone }).plus({ days: 1 }).toMillis();
}

/** Formats a time like "20260314T140000Z". */
const formatUtcTime = (time: number) => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');

/** Escapes the characters that have a meaning in calendar files. */
const escapeText = (text: string) => text.replace(/[\\;,]/g, '\\$&').replace(/\r?\n/g, '\\n');

/** Splits a line that is too long for a calendar file. Each further line begins with a space. */
function foldLine(line: string): string[] {
  const finishedLines: string[] = [];
  let currentLine = '';
  for (const character of line) {
    if (Buffer.byteLength(currentLine + character) > MAX_BYTES_PER_LINE) {
      finishedLines.push(currentLine);
      currentLine = ' ';
    }
    currentLine += character;
  }
  return [...finishedLines, currentLine];
}
