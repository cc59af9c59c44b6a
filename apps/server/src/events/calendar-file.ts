import { eventEnd, eventStart, isCancelled, isExistingEvent } from '@common/events';
import { HOUR_MS } from '@common/time';
import { DateTime } from 'luxon';
import { randomUUID } from 'node:crypto';
import { FileResponse, refuseUnless, type Paths, type Session } from '../handlers';
import { areaState, type StoredClub, type World } from '../world';
import { eventsOf, type StoredEvent } from './state';

const folder = '/brivel/calendars/';

interface Followed {
  club: string;
  teamId: number;
  userId: number;
}

/**
 * The calendar files by name. Calendar programs can’t sign in, so each file has a random name that only its owner
 * knows.
 */
const filesOf = areaState(() => new Map<string, Followed>());

/** Returns the address of a team’s calendar for somebody’s calendar program, or undefined if the team has no events. */
export function createCalendarUrl({ world, club, userId }: Session, teamId: number): string | undefined {
  if (!planned(world, { club, teamId }).length) return undefined;

  const files = filesOf(world);
  const known = [...files].find(([, file]) => file.teamId === teamId && file.userId === userId)?.[0];
  const name = known ?? `${randomUUID()}.ics`;
  files.set(name, { club, teamId, userId });
  return folder + name;
}

/**
 * Whether the owner of a calendar file may still see the team. People who have left the team mustn’t go on reading its
 * events.
 */
function isTheirs(world: World, { club, teamId, userId }: Followed): boolean {
  const isOnTeam = world
    .members(club)
    .some(
      ({ userAccountId, guardianIds, roles }) =>
        (userAccountId === userId || guardianIds.includes(userId)) &&
        roles.some((role) => role.teamId === teamId),
    );
  return !!world.membership(club, userId) && (isOnTeam || world.canManageTeam(club, userId, teamId));
}

export const calendarPaths = (world: World): Paths => ({
  [`GET ${folder}` as const]: ({ subpath }) => {
    const file = filesOf(world).get(subpath);
    refuseUnless(file && isTheirs(world, file), 'We can’t find this calendar');
    const name = world.teams.get(file.teamId)?.name ?? '';
    const lines = [
      'BEGIN:VCALENDAR',
      'VERSION:2.0',
      'PRODID:-//Brivel//Team calendar//EN',
      `X-WR-CALNAME:${plain(name)}`,
      ...planned(world, file).flatMap((event) => entry(event, world.clubs.get(file.club) as StoredClub)),
      'END:VCALENDAR',
    ];
    return new FileResponse('text/calendar; charset=utf-8', lines.flatMap(folded).join('\r\n') + '\r\n', {
      // The team’s name becomes the name of the downloaded file.
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}.ics`,
    });
  },
});

function planned(world: World, { club, teamId }: Omit<Followed, 'userId'>): StoredEvent[] {
  return [...eventsOf(world)(club).values()].filter(
    (event) =>
      isExistingEvent(event) && !event.publishOptions?.draftEvent && event.contactLabelIds.includes(teamId),
  );
}

function entry(event: StoredEvent, { club, timezone: zone }: StoredClub): string[] {
  const { eventFixtureId, title, editedDate, locationAddress, matchLocation } = event;
  const place = [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  return [
    'BEGIN:VEVENT',
    `UID:${eventFixtureId}@${club}.brivel`,
    `DTSTAMP:${utc(editedDate)}`,
    ...when(event, zone),
    `SUMMARY:${plain(title)}`,
    ...(place ? [`LOCATION:${plain(place)}`] : []),
    ...(isCancelled(event) ? ['STATUS:CANCELLED'] : []),
    'END:VEVENT',
  ];
}

/**
 * The start and end of an event. An event without a time takes the whole day. Otherwise, phones would remind people at
 * midnight.
 */
function when(event: StoredEvent, zone: string): string[] {
  const start = eventStart(event);
  const day = DateTime.fromMillis(start, { zone });
  if (event.matchTime <= 0 && day.hour + day.minute === 0) {
    return [`DTSTART;VALUE=DATE:${day.toFormat('yyyyMMdd')}`];
  }
  return [`DTSTART:${utc(start)}`, `DTEND:${utc(endIn(event, zone) ?? start + 2 * HOUR_MS)}`];
}

/**
 * The end of an event. If the event ends after midnight, this adds a calendar day and not 24 hours, because a day has
 * 23 or 25 hours when the clocks change.
 */
function endIn(event: StoredEvent, zone: string): number | undefined {
  const [end, own = -1] = [eventEnd(event), event.endDate];
  if (!end || end === own) return end;
  return DateTime.fromMillis(own, { zone }).plus({ days: 1 }).toMillis();
}

/** Formats a time like "20260314T140000Z". */
const utc = (time: number) => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');

const plain = (text: string) => text.replace(/[\\;,]/g, '\\$&').replace(/\r?\n/g, '\\n');

/** Splits a line of a calendar file, which may have at most 75 bytes. Further lines begin with a space. */
function folded(line: string): string[] {
  const lines = [''];
  for (const sign of line) {
    if (Buffer.byteLength(lines.at(-1) + sign) > 75) {
      lines.push(' ');
    }
    lines.push(lines.pop() + sign);
  }
  return lines;
}
