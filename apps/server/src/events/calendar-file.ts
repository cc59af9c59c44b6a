import { eventEnd, eventStart, isCancelled, isExistingEvent } from '@common/events';
import { HOUR_MS } from '@common/time';
import { DateTime } from 'luxon';
import { randomUUID } from 'node:crypto';
import { FileResponse, refuseUnless, type Paths, type Session } from '../handlers';
import { areaState, type StoredClub, type World } from '../world';
import { eventsOf, type KeptEvent } from './state';

const folder = '/brivel/calendars/';

interface Followed {
  club: string;
  teamId: number;
  userId: number;
}

/** By the name of the file. A calendar program can't sign in, so the name is a secret of who follows the team by it. */
const filesOf = areaState(() => new Map<string, Followed>());

/** Where somebody's calendar programs follow a team; nothing while it plans nothing. */
export function calendarFile({ world, club, userId }: Session, teamId: number): string | undefined {
  if (!planned(world, { club, teamId }).length) return undefined;

  const files = filesOf(world);
  const known = [...files].find(([, file]) => file.teamId === teamId && file.userId === userId)?.[0];
  const name = known ?? `${randomUUID()}.ics`;
  files.set(name, { club, teamId, userId });
  return folder + name;
}

/** Who leaves the team learns no more of it. */
function isTheirs(world: World, { club, teamId, userId }: Followed): boolean {
  const isOnTeam = world
    .members(club)
    .some(
      ({ userAccountId, guardianIds, roles }) =>
        (userAccountId === userId || guardianIds.includes(userId)) &&
        roles.some((role) => role.teamId === teamId),
    );
  return !!world.membership(club, userId) && (isOnTeam || world.manages(club, userId, teamId));
}

export const calendarPaths = (world: World): Paths => ({
  [`GET ${folder}` as const]: ({ rest }) => {
    const file = filesOf(world).get(rest);
    refuseUnless(file && isTheirs(world, file), 'There is no such calendar');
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
      // Who saves it finds it again by the team's name.
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}.ics`,
    });
  },
});

function planned(world: World, { club, teamId }: Omit<Followed, 'userId'>): KeptEvent[] {
  return [...eventsOf(world)(club).values()].filter(
    (event) =>
      isExistingEvent(event) && !event.publishOptions?.draftEvent && event.contactLabelIds.includes(teamId),
  );
}

function entry(event: KeptEvent, { club, timezone: zone }: StoredClub): string[] {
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

/** While its time isn't known, an event takes the day: at midnight a phone would ring. */
function when(event: KeptEvent, zone: string): string[] {
  const start = eventStart(event);
  const day = DateTime.fromMillis(start, { zone });
  if (event.matchTime <= 0 && day.hour + day.minute === 0) {
    return [`DTSTART;VALUE=DATE:${day.toFormat('yyyyMMdd')}`];
  }
  return [`DTSTART:${utc(start)}`, `DTEND:${utc(endIn(event, zone) ?? start + 2 * HOUR_MS)}`];
}

/** What ends after midnight does so at its hour, also in the night in which clocks change. */
function endIn(event: KeptEvent, zone: string): number | undefined {
  const [end, own = -1] = [eventEnd(event), event.endDate];
  if (!end || end === own) return end;
  return DateTime.fromMillis(own, { zone }).plus({ days: 1 }).toMillis();
}

/** "20260314T140000Z" */
const utc = (time: number) => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');

const plain = (text: string) => text.replace(/[\\;,]/g, '\\$&').replace(/\r?\n/g, '\\n');

/** A line has at most 75 bytes; what is longer goes on behind a blank. */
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
