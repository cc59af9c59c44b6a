import type { DateTimeService } from '@app/platform/data/date-time.service';
import { isCancelled } from '@common/events';
import { hasScore } from '@common/scores';
import { MINUTE_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, HomeFixture } from '@common/wire/events';
import { notesAsMarkup } from '../note-text';
import { fieldsForNewDay, fieldsForNewTime, isSameVenue } from '../platform-changes';
import { cleanVenue } from '../venue-fields';
import type { ColumnField, ImportCell, ImportColumn, ImportRow } from './import-table';
import { normaliseText, parseHomeOrAway } from './import-table';
import { isUnknownTime, readDate, readTime, type ReadingOptions } from './reading';

/** The settings for all matches of an import. */
export interface ImportSettings {
  baseEvent: EventFixture;
  /** The team for rows that don't name one. */
  team: ContactLabel | undefined;
  /** How many minutes before the match people meet. 0 for no meeting time. */
  meetMinutes: number;
  platformName: string;
  reading: ReadingOptions;
  /** The title of a match whose opponent isn't known yet. */
  title: string;
}

/**
 * Whether the club plays at home, according to the columns with the teams or the column "Home/Away". "others" means
 * that the club isn't one of the two sides.
 */
function clubSideIn({ cells }: ImportRow, columns: readonly ImportColumn[]): HomeFixture | 'others' {
  const place = (field: ColumnField) => columns.findIndex((column) => column.field === field);
  const [home, away] = [place('homeTeam'), place('awayTeam')];
  const isOurs = (at: number) =>
    !!columns[at]?.matchValue && cells[at]?.value.trim() === columns[at].matchValue;
  if (isOurs(home)) return 'Home';
  if (isOurs(away)) return 'Away';

  const [knowsHome, knowsAway] = [!!columns[home]?.matchValue, !!columns[away]?.matchValue];
  if (knowsHome && knowsAway) return 'others';
  if (knowsHome && away < 0) return 'Away';
  if (knowsAway && home < 0) return 'Home';
  return parseHomeOrAway(cells[place('Home/Away')]?.value ?? '') ?? 'Unknown';
}

/** Whether the match is between two other clubs, since a league's table has all matches. */
export const isMatchOfOtherClubs = (row: ImportRow, columns: readonly ImportColumn[]) =>
  clubSideIn(row, columns) === 'others';

export const isReadyToImport = ({ cells, event }: ImportRow, columns: readonly ImportColumn[]): boolean =>
  !event && columns.every(({ field }, at) => !!field && !!cells[at]?.valid);

/** The team that the row names, or else the team of the import. */
export function teamOfRow(
  { cells }: ImportRow,
  columns: readonly ImportColumn[],
  team: ContactLabel | undefined,
): ContactLabel | undefined {
  const isNamed = ({ field }: ImportColumn) => ['teamId', 'homeTeam', 'awayTeam'].includes(field);
  return cells.find(({ data }, at) => !!data && !!columns[at] && isNamed(columns[at]))?.data ?? team;
}

/** The match that a complete row describes. Undefined if it has no date. */
export function fixtureFromRow(
  row: ImportRow,
  columns: readonly ImportColumn[],
  { baseEvent, team, meetMinutes, platformName, reading, title }: ImportSettings,
): EventFixture | undefined {
  const cell = (field: ColumnField): ImportCell | undefined =>
    row.cells[columns.findIndex((column) => column.field === field)];
  const written = cell('startDate')?.value ?? '';
  const date = readDate(written, reading);
  if (!date) return undefined;

  const { dates } = reading;
  const time = cell('matchTime')?.value ?? '';
  const clock = isUnknownTime(time) ? written.includes(':') && date : readTime(time, reading);
  const start = clock ? date.set({ hour: clock.hour, minute: clock.minute }).toMillis() : -1;
  const { year, month, day } = date;
  const startDate = (start > 0 ? dates.fromMillis(start) : dates.getLocal().set({ year, month, day }))
    .startOf('day')
    .toMillis();

  const side = clubSideIn(row, columns);
  const their = cell(side === 'Away' ? 'homeTeam' : 'awayTeam');
  const opponent = (cell('opposition')?.value || clubAndTeamName(their)).trim();
  const own = teamOfRow(row, columns, team);
  const score = cell('score');
  const platform = cell('platformData');
  const isPlayed = /^\d+$/.test(score?.homeScore ?? '') && /^\d+$/.test(score?.awayScore ?? '');
  const notes = [cell('notes')?.value, score?.notes].filter((text) => text?.trim()).join('\n');
  return {
    ...baseEvent,
    dates: undefined,
    startDate,
    matchTime: start,
    opponent,
    title: opponent ? `vs ${opponent}` : title,
    ...(meetMinutes > 0 && start > 0 && { meetTime: start - meetMinutes * MINUTE_MS }),
    homeFixture: side === 'others' ? 'Unknown' : side,
    contactLabelIds: own ? [own.contactLabelId] : baseEvent.contactLabelIds,
    competitionId: cell('competitionId')?.matchValue ?? -1,
    locationAddress: cell('venue/LocationAddress')?.venue ?? null,
    matchLocation: cell('matchLocation')?.value.trim() ?? '',
    ...(notes && { notes: notesAsMarkup(notes) }),
    ...(isPlayed && { homeScore: score?.homeScore ?? null, awayScore: score?.awayScore ?? null }),
    ...(platform?.value.trim() && {
      platformData: { platformName, ...(platform.srcData ?? { fixtureId: platform.value.trim() }) },
    }),
  };
}

const clubAndTeamName = ({ value, sndValue = '' }: ImportCell = { value: '' }) => `${value} ${sndValue}`;

/** Identifies a match by its team, day and opponent. */
export function matchKey(
  { contactLabelIds, startDate, opponent }: EventFixture,
  { dates }: Pick<ReadingOptions, 'dates'>,
): string {
  return [contactLabelIds[0], dates.fromMillis(startDate).toISODate(), normaliseText(opponent)].join('|');
}

/**
 * Identifies a match by its number on a league's platform, which stays the same when the match is moved. Undefined for
 * other matches.
 */
export function platformKey({ platformData }: Pick<EventFixture, 'platformData'>): string | undefined {
  const { platformName, fixtureId } = platformData ?? {};
  return platformName && fixtureId ? `${platformName}|${fixtureId}` : undefined;
}

/**
 * Whether two matches of the same sides on the same day are the same one. If the sides meet twice, the matches have
 * different numbers or times.
 */
export function isSameMatch(one: EventFixture, other: EventFixture): boolean {
  const [number, otherNumber] = [platformKey(one), platformKey(other)];
  if (number && otherNumber) return number === otherNumber;
  return one.matchTime === other.matchTime || !(one.matchTime > 0 && other.matchTime > 0);
}

/**
 * Finds the matches of a list in the calendar. If a cancelled match gets a new day, it counts as a new match, because
 * people have to be invited again. So a cancelled match is only found on its own day.
 */
export class KnownMatches {
  private readonly eventsByMatchKey: ReadonlyMap<string, EventFixture[]>;
  private readonly eventsByPlatformKey: ReadonlyMap<string, EventFixture[]>;
  private readonly listedByMatchKey: ReadonlyMap<string, EventFixture[]>;

  constructor(
    calendar: readonly EventFixture[],
    list: readonly EventFixture[],
    private readonly reading: Pick<ReadingOptions, 'dates'>,
  ) {
    const isOff = (event: EventFixture) => Number(isCancelled(event));
    const known = [...calendar].sort((one, other) => isOff(one) - isOff(other));
    this.eventsByMatchKey = groupByKeys(known, (event) => matchKeysOf(event, reading));
    this.eventsByPlatformKey = groupByKeys(known, (event) => [platformKey(event) ?? ''].filter(Boolean));
    this.listedByMatchKey = groupByKeys(list, (event) => [matchKey(event, reading)]);
  }

  /** The match in the calendar with the same number on the league's platform, even on another day. */
  findByNumber(listed: EventFixture): EventFixture | undefined {
    const { dates } = this.reading;
    const isSameDay = ({ startDate }: EventFixture) =>
      dates.fromMillis(startDate).hasSame(dates.fromMillis(listed.startDate), 'day');
    const numbered = this.eventsByPlatformKey.get(platformKey(listed) ?? '');
    return numbered?.find((event) => !isCancelled(event) || isSameDay(event));
  }

  /** The match in the calendar on the same day, unless it belongs to another row of the list. */
  findOnSameDay(listed: EventFixture): EventFixture | undefined {
    const key = matchKey(listed, this.reading);
    const there = this.eventsByMatchKey.get(key) ?? [];
    const rows = this.listedByMatchKey.get(key) ?? [];
    const isAmong = (one: EventFixture, events: readonly EventFixture[]) =>
      events.some((event) => isSameMatch(event, one));
    const free = there.filter((event) => !isAmong(event, rows));
    // The rows whose matches have another time than in the calendar. They are assigned in their order.
    const moved = rows.filter((row) => !isAmong(row, there));
    return (
      there.find((event) => isSameMatch(event, listed)) ??
      free[moved.findIndex((row) => isSameMatch(row, listed))]
    );
  }
}

export function groupByKeys(events: readonly EventFixture[], keysOf: (event: EventFixture) => string[]) {
  const groups = new Map<string, EventFixture[]>();
  for (const event of events) {
    for (const key of keysOf(event)) {
      groups.set(key, [...(groups.get(key) ?? []), event]);
    }
  }
  return groups;
}

/** One key for each team of the event. */
const matchKeysOf = (event: EventFixture, reading: Pick<ReadingOptions, 'dates'>) =>
  event.contactLabelIds.map((id) => matchKey({ ...event, contactLabelIds: [id] }, reading));

/**
 * What the league has changed about the time and place of a match. Undefined if nothing has, or if the match already
 * has a result.
 */
export function fieldsMovedByLeague(
  known: EventFixture,
  listed: EventFixture,
  dates: DateTimeService,
): Partial<EventFixture> | undefined {
  if (hasScore(known)) return undefined;

  const { startDate, matchTime, homeFixture, locationAddress: venue, matchLocation } = listed;
  const day = (time: number) => dates.fromMillis(time).toISODate();
  const time = (at: number) => (at > 0 ? dates.toFormat(at, 'HH:mm') : '');
  const isOtherDay = day(known.startDate) !== day(startDate);
  const isOtherTime = matchTime > 0 && time(known.matchTime) !== time(matchTime);
  const isSwapped = areSidesSwapped(known, listed);
  const isMoved = hasUnknownPlace(known, listed);
  if (!isOtherDay && !isOtherTime && !isSwapped && !isMoved) return undefined;

  const moved = isOtherDay ? fieldsForNewDay(known, startDate, dates) : {};
  return {
    ...moved,
    ...(isOtherTime && fieldsForNewTime({ ...known, ...moved }, time(matchTime), dates)),
    ...(isMoved && { matchLocation, ...(venue && { locationAddress: cleanVenue(venue) }) }),
    // The match isn't at the previous ground any more.
    ...(isSwapped && { homeFixture, locationAddress: venue && cleanVenue(venue), matchLocation }),
  };
}

/** Whether home and away are swapped. */
export const areSidesSwapped = (one: EventFixture, other: EventFixture): boolean =>
  [one, other].every(({ homeFixture }) => homeFixture === 'Home' || homeFixture === 'Away') &&
  one.homeFixture !== other.homeFixture;

type EventPlace = Pick<EventFixture, 'locationAddress' | 'matchLocation'>;
const placeNames = ({ locationAddress, matchLocation }: EventPlace) =>
  [locationAddress?.venueName, matchLocation].flatMap((name) => name || []);

/** The names of the ground and the pitch. */
export const placeText = (event: EventPlace): string => placeNames(event).join(', ');

/** Whether the list names a ground or pitch that the calendar doesn't have. */
export const hasUnknownPlace = (known: EventPlace, listed: EventPlace): boolean =>
  placeNames(listed).some((name) => !placeNames(known).some((other) => isSameVenue(other, name)));

/**
 * Finds matches that a league has moved, if the list has no numbers for them. Such a match has the same opponent, but
 * another day, time or place, or home and away are swapped. Matches that belong to another row or have a result are
 * left out, and cancelled ones on another day.
 */
export function findMovedMatches(
  events: readonly EventFixture[],
  calendar: readonly EventFixture[],
  reading: Pick<ReadingOptions, 'dates'>,
): ReadonlyMap<EventFixture, EventFixture> {
  const rows = groupByKeys(events, (event) => [matchKey(event, reading)]);
  const known = groupByKeys(calendar, (event) => matchKeysOf(event, reading));
  const free = new Set(
    calendar.filter(
      (event) =>
        !hasScore(event) && !isCancelled(event) && !matchKeysOf(event, reading).some((key) => rows.has(key)),
    ),
  );
  const twins = new Map<EventFixture, EventFixture>();
  for (const event of events) {
    const { contactLabelIds, homeFixture, opponent, startDate } = event;
    if (!opponent || platformKey(event)) continue;
    const key = matchKey(event, reading);
    const [there, ...others] = known.get(key) ?? [];
    if (there) {
      // Two sides may meet twice on the same day.
      const isOther = (one: EventFixture) =>
        rows.get(key)?.every((row) => fieldsMovedByLeague(one, row, reading.dates));
      if ([there, ...others].every(isOther)) {
        twins.set(event, there);
      }
      continue;
    }
    const places = new Set([homeFixture, 'Unknown']);
    const away = (other: EventFixture) => Math.abs(other.startDate - startDate);
    const [twin] = [...free]
      .filter(
        (other) =>
          contactLabelIds.some((id) => other.contactLabelIds.includes(id)) &&
          normaliseText(other.opponent) === normaliseText(opponent) &&
          (homeFixture === 'Unknown' || places.has(other.homeFixture)),
      )
      .sort((one, other) => away(one) - away(other));
    if (!twin) continue;
    twins.set(event, twin);
    free.delete(twin);
  }
  return twins;
}
