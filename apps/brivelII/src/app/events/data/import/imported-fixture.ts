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
  const columnIndex = (field: ColumnField) => columns.findIndex((column) => column.field === field);
  const homeIndex = columnIndex('homeTeam');
  const awayIndex = columnIndex('awayTeam');
  const ownHomeName = columns[homeIndex]?.matchValue;
  const ownAwayName = columns[awayIndex]?.matchValue;
  if (ownHomeName && cells[homeIndex]?.value.trim() === ownHomeName) return 'Home';
  if (ownAwayName && cells[awayIndex]?.value.trim() === ownAwayName) return 'Away';

  if (ownHomeName && ownAwayName) return 'others';
  const hasNoHomeColumn = homeIndex === -1;
  const hasNoAwayColumn = awayIndex === -1;
  if (ownHomeName && hasNoAwayColumn) return 'Away';
  if (ownAwayName && hasNoHomeColumn) return 'Home';
  return parseHomeOrAway(cells[columnIndex('Home/Away')]?.value ?? '') ?? 'Unknown';
}

/** Whether the match is between two other clubs, since a league's table has all matches. */
export const isMatchOfOtherClubs = (row: ImportRow, columns: readonly ImportColumn[]) =>
  clubSideIn(row, columns) === 'others';

export function isReadyToImport({ cells, event }: ImportRow, columns: readonly ImportColumn[]): boolean {
  return !event && columns.every(({ field }, index) => !!field && !!cells[index]?.valid);
}

/** The team that the row names, or else the team of the import. */
export function teamOfRow(
  { cells }: ImportRow,
  columns: readonly ImportColumn[],
  defaultTeam: ContactLabel | undefined,
): ContactLabel | undefined {
  const fieldsWithTeam: (ColumnField | undefined)[] = ['teamId', 'homeTeam', 'awayTeam'];
  const teamCell = cells.find(
    ({ data: team }, index) => !!team && fieldsWithTeam.includes(columns[index]?.field),
  );
  return teamCell?.data ?? defaultTeam;
}

/** The match that a complete row describes. Undefined if it has no date. */
export function fixtureFromRow(
  row: ImportRow,
  columns: readonly ImportColumn[],
  settings: ImportSettings,
): EventFixture | undefined {
  const { baseEvent, meetMinutes, platformName, reading } = settings;
  const cellOf = (field: ColumnField): ImportCell | undefined =>
    row.cells[columns.findIndex((column) => column.field === field)];
  const start = parseStart(cellOf('startDate')?.value ?? '', cellOf('matchTime')?.value ?? '', reading);
  if (!start) return undefined;

  const clubSide = clubSideIn(row, columns);
  const opponentCell = cellOf(clubSide === 'Away' ? 'homeTeam' : 'awayTeam');
  const opponent = (cellOf('opposition')?.value || clubAndTeamName(opponentCell)).trim();
  const team = teamOfRow(row, columns, settings.team);
  const fixture: EventFixture = {
    ...baseEvent,
    dates: undefined,
    startDate: start.startDate,
    matchTime: start.matchTime,
    opponent,
    title: opponent ? `vs ${opponent}` : settings.title,
    homeFixture: clubSide === 'others' ? 'Unknown' : clubSide,
    contactLabelIds: team ? [team.contactLabelId] : baseEvent.contactLabelIds,
    competitionId: cellOf('competitionId')?.matchValue ?? -1,
    locationAddress: cellOf('venue/LocationAddress')?.venue ?? null,
    matchLocation: cellOf('matchLocation')?.value.trim() ?? '',
    ...scoreFields(cellOf('score')),
    ...platformFields(cellOf('platformData'), platformName),
  };
  if (meetMinutes > 0 && start.matchTime > 0) {
    fixture.meetTime = start.matchTime - meetMinutes * MINUTE_MS;
  }
  const notes = [cellOf('notes')?.value, cellOf('score')?.notes].filter((text) => text?.trim());
  if (notes.length) {
    fixture.notes = notesAsMarkup(notes.join('\n'));
  }
  return fixture;
}

/** The day and time of a match. Undefined if there is no day. The time is -1 if it isn't known. */
function parseStart(
  dateText: string,
  timeText: string,
  reading: ReadingOptions,
): { startDate: number; matchTime: number } | undefined {
  const date = readDate(dateText, reading);
  if (!date) return undefined;

  const { dates } = reading;
  const hasTimeBesideDate = dateText.includes(':');
  const timeBesideDate = hasTimeBesideDate ? date : undefined;
  const time = isUnknownTime(timeText) ? timeBesideDate : readTime(timeText, reading);
  if (!time) {
    const { year, month, day } = date;
    const startOfDay = dates.getLocal().set({ year, month, day }).startOf('day');
    return { startDate: startOfDay.toMillis(), matchTime: -1 };
  }

  const matchTime = date.set({ hour: time.hour, minute: time.minute }).toMillis();
  const startOfDay = dates.fromMillis(matchTime).startOf('day');
  return { startDate: startOfDay.toMillis(), matchTime };
}

function scoreFields({ homeScore = '', awayScore = '' }: Partial<ImportCell> = {}): Partial<EventFixture> {
  const isPlayed = /^\d+$/.test(homeScore) && /^\d+$/.test(awayScore);
  return isPlayed ? { homeScore, awayScore } : {};
}

function platformFields(cell: ImportCell | undefined, platformName: string): Partial<EventFixture> {
  const matchNumber = cell?.value.trim();
  if (!cell || !matchNumber) return {};

  const detailsFromLeague = cell.srcData ?? { fixtureId: matchNumber };
  return { platformData: { platformName, ...detailsFromLeague } };
}

const clubAndTeamName = ({ value, sndValue = '' }: ImportCell = { value: '' }) => `${value} ${sndValue}`;

/** Identifies a match by its team, day and opponent. */
export function matchKey(
  { contactLabelIds, startDate, opponent }: EventFixture,
  { dates }: Pick<ReadingOptions, 'dates'>,
): string {
  const day = dates.fromMillis(startDate).toISODate();
  return [contactLabelIds[0], day, normaliseText(opponent)].join('|');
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
export function isSameMatch(match: EventFixture, otherMatch: EventFixture): boolean {
  const key = platformKey(match);
  const otherKey = platformKey(otherMatch);
  if (key && otherKey) return key === otherKey;

  const areTimesKnown = match.matchTime > 0 && otherMatch.matchTime > 0;
  return !areTimesKnown || match.matchTime === otherMatch.matchTime;
}

/**
 * Finds the matches of a list in the calendar. A cancelled match is only found on its own day. On another day, it
 * counts as a new match, because people have to be invited again.
 */
export class KnownMatches {
  private readonly eventsByMatchKey: ReadonlyMap<string, EventFixture[]>;
  private readonly eventsByPlatformKey: ReadonlyMap<string, EventFixture[]>;
  private readonly listedByMatchKey: ReadonlyMap<string, EventFixture[]>;

  constructor(
    calendar: readonly EventFixture[],
    listedMatches: readonly EventFixture[],
    private readonly reading: Pick<ReadingOptions, 'dates'>,
  ) {
    // If a match was cancelled and created again, the new one has to be found first.
    const cancelledLast = [...calendar].sort(
      (match, otherMatch) => Number(isCancelled(match)) - Number(isCancelled(otherMatch)),
    );
    this.eventsByMatchKey = groupByKeys(cancelledLast, (event) => matchKeysOf(event, reading));
    this.eventsByPlatformKey = groupByKeys(cancelledLast, (event) => {
      const key = platformKey(event);
      return key ? [key] : [];
    });
    this.listedByMatchKey = groupByKeys(listedMatches, (event) => [matchKey(event, reading)]);
  }

  /** The match in the calendar with the same number on the league's platform, even on another day. */
  findByNumber(listedMatch: EventFixture): EventFixture | undefined {
    const { dates } = this.reading;
    const listedDay = dates.fromMillis(listedMatch.startDate);
    const isOnSameDay = ({ startDate }: EventFixture) =>
      dates.fromMillis(startDate).hasSame(listedDay, 'day');
    const eventsWithNumber = this.eventsByPlatformKey.get(platformKey(listedMatch) ?? '');
    return eventsWithNumber?.find((event) => !isCancelled(event) || isOnSameDay(event));
  }

  /** The match in the calendar on the same day, unless it belongs to another row of the list. */
  findOnSameDay(listedMatch: EventFixture): EventFixture | undefined {
    const key = matchKey(listedMatch, this.reading);
    const eventsOfDay = this.eventsByMatchKey.get(key) ?? [];
    const sameEvent = eventsOfDay.find((event) => isSameMatch(event, listedMatch));
    if (sameEvent) return sameEvent;

    // The match may have another time in the calendar. Then the matches of the day are assigned in their order.
    const rowsOfDay = this.listedByMatchKey.get(key) ?? [];
    const isAmong = (match: EventFixture, otherMatches: readonly EventFixture[]) =>
      otherMatches.some((other) => isSameMatch(other, match));
    const unassignedEvents = eventsOfDay.filter((event) => !isAmong(event, rowsOfDay));
    const unassignedRows = rowsOfDay.filter((row) => !isAmong(row, eventsOfDay));
    const position = unassignedRows.findIndex((row) => isSameMatch(row, listedMatch));
    return unassignedEvents[position];
  }
}

export function groupByKeys(
  events: readonly EventFixture[],
  keysOf: (event: EventFixture) => string[],
): Map<string, EventFixture[]> {
  const eventsByKey = new Map<string, EventFixture[]>();
  for (const event of events) {
    for (const key of keysOf(event)) {
      eventsByKey.set(key, [...(eventsByKey.get(key) ?? []), event]);
    }
  }
  return eventsByKey;
}

/** One key for each team of the event. */
const matchKeysOf = (event: EventFixture, reading: Pick<ReadingOptions, 'dates'>) =>
  event.contactLabelIds.map((id) => matchKey({ ...event, contactLabelIds: [id] }, reading));

/**
 * What the league has changed about the time and place of a match. Undefined if nothing has, or if the match already
 * has a result.
 */
export function fieldsMovedByLeague(
  knownMatch: EventFixture,
  listedMatch: EventFixture,
  dates: DateTimeService,
): Partial<EventFixture> | undefined {
  if (hasScore(knownMatch)) return undefined;

  const { startDate, matchTime, homeFixture, locationAddress: venue, matchLocation } = listedMatch;
  const dayOf = (time: number) => dates.fromMillis(time).toISODate();
  const timeOf = (time: number) => (time > 0 ? dates.toFormat(time, 'HH:mm') : '');
  const hasNewDay = dayOf(knownMatch.startDate) !== dayOf(startDate);
  const hasNewTime = matchTime > 0 && timeOf(knownMatch.matchTime) !== timeOf(matchTime);
  const hasNewSide = areSidesSwapped(knownMatch, listedMatch);
  const hasNewPlace = hasUnknownPlace(knownMatch, listedMatch);
  if (!hasNewDay && !hasNewTime && !hasNewSide && !hasNewPlace) return undefined;

  const fields: Partial<EventFixture> = hasNewDay ? fieldsForNewDay(knownMatch, startDate, dates) : {};
  if (hasNewTime) {
    Object.assign(fields, fieldsForNewTime({ ...knownMatch, ...fields }, timeOf(matchTime), dates));
  }
  if (hasNewPlace || hasNewSide) {
    fields.matchLocation = matchLocation;
  }
  if (hasNewPlace && venue) {
    fields.locationAddress = cleanVenue(venue);
  }
  if (hasNewSide) {
    fields.homeFixture = homeFixture;
    // The match is now at the other side's ground. If that ground isn't known, the event has no venue any more.
    fields.locationAddress = venue && cleanVenue(venue);
  }
  return fields;
}

/** Whether home and away are swapped. */
export function areSidesSwapped(match: EventFixture, otherMatch: EventFixture): boolean {
  const isSideKnown = ({ homeFixture }: EventFixture) => homeFixture === 'Home' || homeFixture === 'Away';
  const areSidesKnown = isSideKnown(match) && isSideKnown(otherMatch);
  return areSidesKnown && match.homeFixture !== otherMatch.homeFixture;
}

type EventPlace = Pick<EventFixture, 'locationAddress' | 'matchLocation'>;
const placeNames = ({ locationAddress, matchLocation }: EventPlace) =>
  [locationAddress?.venueName, matchLocation].flatMap((name) => name || []);

/** The names of the ground and the pitch. */
export const placeText = (event: EventPlace): string => placeNames(event).join(', ');

/** Whether the list names a ground or pitch that the calendar doesn't have. */
export function hasUnknownPlace(knownMatch: EventPlace, listedMatch: EventPlace): boolean {
  const knownNames = placeNames(knownMatch);
  const isUnknown = (name: string) => !knownNames.some((knownName) => isSameVenue(knownName, name));
  return placeNames(listedMatch).some(isUnknown);
}

/**
 * Finds matches that a league has moved, if the list has no numbers for them. The opponent is the same, but the day,
 * time or place is another one, or home and away are swapped. Leaves out matches that have a result or belong to
 * another row, and cancelled matches on another day.
 */
export function findMovedMatches(
  listedMatches: readonly EventFixture[],
  calendar: readonly EventFixture[],
  reading: Pick<ReadingOptions, 'dates'>,
): ReadonlyMap<EventFixture, EventFixture> {
  const listedByKey = groupByKeys(listedMatches, (event) => [matchKey(event, reading)]);
  const eventsByKey = groupByKeys(calendar, (event) => matchKeysOf(event, reading));
  const isListed = (event: EventFixture) => matchKeysOf(event, reading).some((key) => listedByKey.has(key));
  const unassignedEvents = new Set(
    calendar.filter((event) => !hasScore(event) && !isCancelled(event) && !isListed(event)),
  );
  const movedMatches = new Map<EventFixture, EventFixture>();
  for (const listedMatch of listedMatches) {
    if (!listedMatch.opponent || platformKey(listedMatch)) continue;

    const key = matchKey(listedMatch, reading);
    const eventsOfDay = eventsByKey.get(key) ?? [];
    const [firstEvent] = eventsOfDay;
    if (firstEvent) {
      // The same sides may meet twice on a day. A match of this day has only moved if the list doesn't contain it
      // unchanged.
      const rowsOfDay = listedByKey.get(key) ?? [];
      const hasMoved = (event: EventFixture) =>
        rowsOfDay.every((row) => fieldsMovedByLeague(event, row, reading.dates));
      if (eventsOfDay.every(hasMoved)) {
        movedMatches.set(listedMatch, firstEvent);
      }
      continue;
    }

    const closestEvent = findClosestEvent(unassignedEvents, listedMatch);
    if (closestEvent) {
      movedMatches.set(listedMatch, closestEvent);
      unassignedEvents.delete(closestEvent);
    }
  }
  return movedMatches;
}

/** Finds the event of the same sides whose day is closest to that of the listed match. */
function findClosestEvent(
  events: ReadonlySet<EventFixture>,
  listedMatch: EventFixture,
): EventFixture | undefined {
  const hasSameSides = ({ contactLabelIds, opponent, homeFixture }: EventFixture) => {
    const hasSameTeam = listedMatch.contactLabelIds.some((id) => contactLabelIds.includes(id));
    const hasSameOpponent = normaliseText(opponent) === normaliseText(listedMatch.opponent);
    const isSideUnknown = homeFixture === 'Unknown' || listedMatch.homeFixture === 'Unknown';
    return hasSameTeam && hasSameOpponent && (isSideUnknown || homeFixture === listedMatch.homeFixture);
  };
  const timeBetween = ({ startDate }: EventFixture) => Math.abs(startDate - listedMatch.startDate);
  const [closestEvent] = [...events]
    .filter(hasSameSides)
    .sort((event, otherEvent) => timeBetween(event) - timeBetween(otherEvent));
  return closestEvent;
}
