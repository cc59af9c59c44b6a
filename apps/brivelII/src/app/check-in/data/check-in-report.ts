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
export function createTrackTraceTable(
  checkIns: readonly CheckInReportRow[],
  { club, venueName, kind }: { club: string; venueName: string | undefined; kind?: ReportKind },
  dates: Dates,
  texts: Texts,
): Table<Column> {
  const hasOneVenue = venueName !== undefined;
  const contactColumns: Column[] = kind === 'forEH' ? [] : ['number', 'email'];
  const personColumns: Column[] = ['name', ...contactColumns, 'checkInTime'];
  const eventColumns: Column[] = ['eventType', 'event', 'startDate', 'startTime'];
  const columns: Column[] = hasOneVenue
    ? ['club', 'venue', ...personColumns, ...eventColumns, 'detail']
    : ['club', ...personColumns, ...eventColumns, 'venue', 'detail'];

  const rows = checkIns.map((checkIn) => {
    const values: Record<Column, string> = {
      club,
      venue: venueName ?? findVenueName(checkIn, texts),
      name: checkIn.name,
      number: checkIn.mobileNumber,
      email: checkIn.email,
      checkInTime: dates.toISO(checkIn.checkInTime),
      ...eventValues(checkIn.eventFixture, dates, texts),
    };
    const isEventDeleted = checkIn.eventFixtureId !== 0 && !checkIn.eventFixture;
    // If the event was deleted, the row ends after the check-in time.
    const filledColumns = isEventDeleted ? columns.slice(0, columns.indexOf('checkInTime') + 1) : columns;
    return filledColumns.map((column) => values[column]);
  });
  return { columns, rows };
}

function findVenueName({ eventFixture, venueName }: CheckInReportRow, { noLocation }: Texts): string {
  return eventFixture?.locationAddress?.venueName || venueName || noLocation;
}

function eventValues(
  event: VenueEvent | undefined,
  dates: Dates,
  { noEvent, noTime }: Texts,
): Record<'eventType' | 'event' | 'startDate' | 'startTime' | 'detail', string> {
  if (!event) return { eventType: '', event: noEvent, startDate: '', startTime: '', detail: '' };

  return {
    eventType: event.eventType ?? '',
    event: eventName(event),
    startDate: dates.toFormat(event.startDate, 'd MMM yy'),
    startTime: formatStartTime(event, dates, noTime),
    detail: event.matchLocation ?? '',
  };
}

/** The people who have agreed to receive the club's marketing. */
export function createMarketingTable(
  checkIns: readonly CheckInReportRow[],
  dates: Dates,
): Table<'name' | 'email' | 'optIn'> {
  const consents = checkIns.filter(({ clubMarketing }) => clubMarketing);
  return {
    columns: ['name', 'email', 'optIn'],
    rows: consents.map(({ name, email, checkInTime }) => [name, email, dates.toISO(checkInTime)]),
  };
}

/** The file name of a report, for example "trackTrace-Main_Pitch-1_May_21-31_May_21". */
export function createReportName(prefix: string, venueName: string, from: string, to: string): string {
  const details = [venueName, from, to].map((part) => part.replaceAll(' ', '_'));
  return [prefix, ...details].join('-');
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
export function findUniquePeople(checkIns: readonly CheckInReportRow[]): People {
  const firstCheckIns = new Map<string, CheckInReportRow>();
  for (const checkIn of checkIns) {
    const { userAccountId, name, mobileNumber, email } = checkIn;
    const personKey = userAccountId ? String(userAccountId) : JSON.stringify([name, mobileNumber, email]);
    if (!firstCheckIns.has(personKey)) {
      firstCheckIns.set(personKey, checkIn);
    }
  }
  const everyone = [...firstCheckIns.values()];
  return {
    everyone,
    members: everyone.filter(({ userAccountId }) => userAccountId),
    visitors: everyone.filter(({ userAccountId }) => !userAccountId),
  };
}

function eventName({ eventType, title, contactLabels: [team] }: VenueEvent): string {
  return eventType === 'Fixture' && team ? `${team.name} ${title}` : title;
}

function formatStartTime({ matchTime }: VenueEvent, dates: Dates, noTimeText: string): string {
  // Midnight means that the time isn't known.
  const isKnown = matchTime !== -1 && dates.fromMillis(matchTime).toFormat('HH:mm') !== '00:00';
  return isKnown ? dates.toFormat(matchTime, 'H:mm') : noTimeText;
}
