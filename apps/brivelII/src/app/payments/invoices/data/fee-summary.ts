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
  const sum = (of: (row: EventFeeSummary) => number) => sumAmounts(rows.map(of));
  return {
    totalInvoiced: sumAmounts(rows.flatMap((row) => [row.totalInvoiced, -row.totalFinesInvoiced])),
    totalPaid: sum(({ totalPaid }) => totalPaid),
    totalAuthed: sum(({ totalAuthed }) => totalAuthed),
    totalUnAuthed: sum(({ totalUnAuthed }) => totalUnAuthed),
    totalCashCollected: sum(({ totalCashCollected }) => totalCashCollected),
    totalStripeCollected: sum(({ totalStripeCollected }) => totalStripeCollected),
    totalGoCardlessCollected: sum(({ totalGoCardlessCollected }) => totalGoCardlessCollected),
    totalBACSCollected: sum(({ totalBACSCollected }) => totalBACSCollected),
    finesTotal: sum(({ finesTotal }) => finesTotal),
    finesAuthed: sum(({ finesAuthed }) => finesAuthed),
    finesUnAuthed: sum(({ finesUnAuthed }) => finesUnAuthed),
  };
}

/** The ids of the members who still owe a fee for any of these events, without duplicates. */
export const owingMemberIds = (rows: readonly EventFeeSummary[]): number[] => [
  ...new Set(rows.flatMap(({ owingUserAccountIds }) => owingUserAccountIds)),
];

/** Combines the rows of an event with several teams into one row. */
export function mergeRowsByEvent(rows: readonly EventFeeSummary[]): EventFeeSummary[] {
  const byId = new Map<number, [EventFeeSummary, ...EventFeeSummary[]]>();
  for (const row of rows) {
    const known = byId.get(row.event.eventFixtureId);
    if (known) {
      known.push(row);
    } else {
      byId.set(row.event.eventFixtureId, [row]);
    }
  }
  return [...byId.values()].map((all) => {
    const [row] = all;
    if (all.length === 1) return row;
    const sum = (of: (row: EventFeeSummary) => number) => sumAmounts(all.map(of));
    return {
      ...row,
      ...feeTotals(all),
      totalInvoiced: sum(({ totalInvoiced }) => totalInvoiced),
      totalFinesInvoiced: sum(({ totalFinesInvoiced }) => totalFinesInvoiced),
      totalOwing: sum(({ totalOwing }) => totalOwing),
      spacesTaken: sum(({ spacesTaken }) => spacesTaken),
      owingUserAccountIds: owingMemberIds(all),
    };
  });
}

/** The number of places sold for the whole event, even if the row is only for one team. */
export const placesSold = ({ event, spacesTaken }: EventFeeSummary): number =>
  Math.max(spacesTaken, event.spacesTaken ?? 0);
