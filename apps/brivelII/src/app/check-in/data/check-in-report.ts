import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { CheckInReportRow, VenueEvent } from '@common/wire/check-in';

/** "forEH" is for the hockey association, which gets no phone numbers and email addresses. */
export type ReportKind = 'forEH' | 'NonBrivel' | 'UniqueCheckIns';

type Column =
  | 'club'
  | 'venue'
  | 'name'
  | 'number'
  | 'email'
  | 'checkInTime'
  | 'eventType'
  | 'event'
  | 'startDate'
  | 'startTime'
  | 'detail';

export interface Table<Name extends string = string> {
  columns: Name[];
  rows: string[][];
}

type Dates = Pick<DateTimeService, 'toFormat' | 'toISO' | 'fromMillis'>;
type Texts = Record<'noEvent' | 'noTime' | 'noLocation', string>;

/** A table of check-ins. `venueName` is the name of the chosen venue. Without it, the table contains all venues. */
export function trackTraceTable(
  checkIns: readonly CheckInReportRow[],
  { club, venueName, kind }: { club: string; venueName: string | undefined; kind?: ReportKind },
  dates: Dates,
  texts: Texts,
): Table<Column> {
  const isOne = venueName !== undefined;
  const isPrivate = kind === 'forEH';
  const columns: Column[] = [
    'club',
    ...(isOne ? (['venue'] as const) : []),
    'name',
    ...(isPrivate ? [] : (['number', 'email'] as const)),
    'checkInTime',
    ...(['eventType', 'event', 'startDate', 'startTime'] as const),
    ...(isOne ? [] : (['venue'] as const)),
    'detail',
  ];
  const rows = checkIns.map((row) => {
    const { eventFixture: event } = row;
    const values: Record<Column, string> = {
      club,
      venue: venueName ?? (event?.locationAddress?.venueName || row.venueName || texts.noLocation),
      name: row.name,
      number: row.mobileNumber,
      email: row.email,
      checkInTime: dates.toISO(row.checkInTime),
      eventType: event?.eventType ?? '',
      event: event ? eventName(event) : texts.noEvent,
      startDate: event ? dates.toFormat(event.startDate, 'd MMM yy') : '',
      startTime: event ? startTime(event, dates, texts.noTime) : '',
      detail: event?.matchLocation ?? '',
    };
    // If the event doesn't exist any more, the row ends after the check-in time.
    const isGone = row.eventFixtureId !== 0 && !event;
    const known = isGone ? columns.slice(0, columns.indexOf('checkInTime') + 1) : columns;
    return known.map((column) => values[column]);
  });
  return { columns, rows };
}

export function marketingTable(
  checkIns: readonly CheckInReportRow[],
  dates: Dates,
): Table<'name' | 'email' | 'optIn'> {
  return {
    columns: ['name', 'email', 'optIn'],
    rows: checkIns
      .filter(({ clubMarketing }) => clubMarketing)
      .map(({ name, email, checkInTime }) => [name, email, dates.toISO(checkInTime)]),
  };
}

/** For example "trackTrace-Main_Pitch-1_May_21-31_May_21". */
export function reportName(start: string, venueName: string, from: string, to: string): string {
  return `${start}-${[venueName, from, to].map((part) => part.replaceAll(' ', '_')).join('-')}`;
}

export interface People {
  members: CheckInReportRow[];
  visitors: CheckInReportRow[];
  everyone: CheckInReportRow[];
}

/**
 * Lists each person once. A family may share a phone number, so people without an account also have to have the same
 * name.
 */
export function peopleOf(checkIns: readonly CheckInReportRow[]): People {
  const first = new Map<string, CheckInReportRow>();
  for (const row of checkIns) {
    const { userAccountId, name, mobileNumber, email } = row;
    const key = userAccountId ? String(userAccountId) : JSON.stringify([name, mobileNumber, email]);
    if (!first.has(key)) {
      first.set(key, row);
    }
  }
  const everyone = [...first.values()];
  return {
    everyone,
    members: everyone.filter(({ userAccountId }) => userAccountId),
    visitors: everyone.filter(({ userAccountId }) => !userAccountId),
  };
}

function eventName({ eventType, title, contactLabels: [team] }: VenueEvent): string {
  return eventType === 'Fixture' && team ? `${team.name} ${title}` : title;
}

function startTime({ matchTime }: VenueEvent, dates: Dates, none: string): string {
  const isKnown = matchTime !== -1 && dates.fromMillis(matchTime).toFormat('HH:mm') !== '00:00';
  return isKnown ? dates.toFormat(matchTime, 'H:mm') : none;
}
