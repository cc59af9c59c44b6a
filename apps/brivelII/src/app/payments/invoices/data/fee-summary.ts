import { sumOf } from '@common/money';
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
  const sum = (of: (row: EventFeeSummary) => number) => sumOf(rows.map(of));
  return {
    totalInvoiced: sumOf(rows.flatMap((row) => [row.totalInvoiced, -row.totalFinesInvoiced])),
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
