import type { EventFixture, EventType } from '@common/wire/events';

/** Which events a person wants to see in the calendar. */
export interface CalendarFilter {
  homeAway: 'All' | 'Home' | 'Away';
  /** Whether to show only matches without a venue. */
  location: boolean;
  /** The id of the only team to show, or false for all teams. */
  cL: number | false;
  eventTypesExcluded: EventType[];
}

export const SHOW_ALL_EVENTS: CalendarFilter = {
  homeAway: 'All',
  location: false,
  cL: false,
  eventTypesExcluded: [],
};

/** The first and the last row of a calendar, which lead to earlier and later events. */
export interface PaddingRow {
  paddingStart?: boolean;
  paddingEnd?: boolean;
}

export function filterEvents<Row extends EventFixture | PaddingRow>(
  rows: readonly Row[] | null | undefined,
  filter: CalendarFilter | undefined,
): Row[] {
  if (!rows) return [];
  if (!filter) return [...rows];
  return rows.filter((row) => isPadding(row) || matchesFilter(row as EventFixture, filter));
}

/** The number of settings that hide some events. */
export function countFilters(filter: CalendarFilter | undefined): number {
  if (!filter) return 0;

  const settingsInUse = [
    filter.homeAway !== 'All',
    filter.location,
    filter.cL !== false,
    filter.eventTypesExcluded.length > 0,
  ];
  return settingsInUse.filter(Boolean).length;
}

const isPadding = (row: EventFixture | PaddingRow) => 'paddingStart' in row || 'paddingEnd' in row;

function matchesFilter(event: EventFixture, filter: CalendarFilter): boolean {
  const isMatch = event.eventType === 'Fixture';
  const isMatchWithoutVenue = isMatch && !event.locationAddress;
  const onlyWithoutVenue = filter.location;
  if (onlyWithoutVenue && !isMatchWithoutVenue) return false;
  if (filter.eventTypesExcluded.includes(event.eventType)) return false;

  const isOnChosenSide = isMatch && event.homeFixture === filter.homeAway;
  if (filter.homeAway !== 'All' && !isOnChosenSide) return false;

  const teamId = filter.cL;
  return !teamId || event.contactLabelIds.includes(teamId);
}
