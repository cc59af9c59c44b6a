import { sumAmounts } from '@common/money';
import type { EventFeeSummary } from '@common/wire/payments/invoices';

/** What several events brought in together. */
export interface FeeTotals {
  /** Without fines. */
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

/** Everybody who still owes for one of them, once. */
export const whoOwes = (rows: readonly EventFeeSummary[]): number[] => [
  ...new Set(rows.flatMap(({ owingUserAccountIds }) => owingUserAccountIds)),
];

/** What several teams have in common, once, with what all of them paid for it. */
export function byEvent(rows: readonly EventFeeSummary[]): EventFeeSummary[] {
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
      owingUserAccountIds: whoOwes(all),
    };
  });
}

/** Of the whole event, also when the row is one team's. */
export const placesSold = ({ event, spacesTaken }: EventFeeSummary): number =>
  Math.max(spacesTaken, event.spacesTaken ?? 0);
