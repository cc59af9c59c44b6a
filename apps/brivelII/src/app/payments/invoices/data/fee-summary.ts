import { sumAmounts } from '@common/money';
import type { EventFeeSummary } from '@common/wire/payments/invoices';

/** The total fees of several events. */
export interface FeeTotals {
  /** The total of the invoices, without fines. */
  totalInvoiced: number;
  totalPaid: number;
  totalAuthed: number;
  totalUnAuthed: number;
  totalCashCollected: number;
  totalStripeCollected: number;
  totalGoCardlessCollected: number;
  totalBACSCollected: number;
  finesTotal: number;
  finesAuthed: number;
  finesUnAuthed: number;
}

export function feeTotals(rows: readonly EventFeeSummary[]): FeeTotals {
  const invoicedWithFines = sumField(rows, 'totalInvoiced');
  const invoicedFines = sumField(rows, 'totalFinesInvoiced');
  return {
    totalInvoiced: sumAmounts([invoicedWithFines, -invoicedFines]),
    totalPaid: sumField(rows, 'totalPaid'),
    totalAuthed: sumField(rows, 'totalAuthed'),
    totalUnAuthed: sumField(rows, 'totalUnAuthed'),
    totalCashCollected: sumField(rows, 'totalCashCollected'),
    totalStripeCollected: sumField(rows, 'totalStripeCollected'),
    totalGoCardlessCollected: sumField(rows, 'totalGoCardlessCollected'),
    totalBACSCollected: sumField(rows, 'totalBACSCollected'),
    finesTotal: sumField(rows, 'finesTotal'),
    finesAuthed: sumField(rows, 'finesAuthed'),
    finesUnAuthed: sumField(rows, 'finesUnAuthed'),
  };
}

type AmountField = keyof FeeTotals | 'totalFinesInvoiced' | 'totalOwing' | 'spacesTaken';

function sumField(rows: readonly EventFeeSummary[], field: AmountField): number {
  return sumAmounts(rows.map((row) => row[field]));
}

/** The ids of the members who still owe a fee for any of these events, without duplicates. */
export function owingMemberIds(rows: readonly EventFeeSummary[]): number[] {
  const ids = rows.flatMap((row) => row.owingUserAccountIds);
  return [...new Set(ids)];
}

/** An event with several teams has a row for each team. Combines these into one row for the event. */
export function mergeRowsByEvent(rows: readonly EventFeeSummary[]): EventFeeSummary[] {
  const rowsByEventId = new Map<number, EventFeeSummary[]>();
  for (const row of rows) {
    const eventId = row.event.eventFixtureId;
    const previousRows = rowsByEventId.get(eventId) ?? [];
    rowsByEventId.set(eventId, [...previousRows, row]);
  }
  return [...rowsByEventId.values()].map(mergeRows);
}

function mergeRows(rowsOfEvent: EventFeeSummary[]): EventFeeSummary {
  const firstRow = rowsOfEvent[0]!;
  if (rowsOfEvent.length === 1) return firstRow;

  return {
    ...firstRow,
    ...feeTotals(rowsOfEvent),
    totalInvoiced: sumField(rowsOfEvent, 'totalInvoiced'),
    totalFinesInvoiced: sumField(rowsOfEvent, 'totalFinesInvoiced'),
    totalOwing: sumField(rowsOfEvent, 'totalOwing'),
    spacesTaken: sumField(rowsOfEvent, 'spacesTaken'),
    owingUserAccountIds: owingMemberIds(rowsOfEvent),
  };
}

/** The number of places sold for the whole event, even if the row is only for one team. */
export const placesSold = ({ event, spacesTaken }: EventFeeSummary): number =>
  Math.max(spacesTaken, event.spacesTaken ?? 0);
