import { instalmentNumber, planTotal } from '@common/invoices';
import { fromMinor, inMinor } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';

/** One line: what it is about, and how much that is. */
export interface SummaryLine {
  key: string;
  amount: number;
}

/** What somebody pays altogether, and in which steps. */
export interface InvoiceSummary {
  titles: string[];
  concession: string;
  totals: SummaryLine[];
  /** The first payment, and those that follow. */
  plan?: { number: number; count: number; first: number; later: number; period: number; unit: string };
  adjusted?: { reason: string; amounts: SummaryLine[] };
}

export function invoiceSummary(invoice: Invoice): InvoiceSummary {
  const { invoiceProducts, amount, amountCash = amount, amendedAmountTimestamp = -1, notes = '' } = invoice;
  const [first] = invoiceProducts;
  const { cost = amount, costCash = cost, instalmentCount: count = 1, concession } = first ?? {};
  const { instalmentCost = cost, instalmentCostCash = costCash === cost ? instalmentCost : costCash } =
    first ?? {};
  const online = planTotal({ cost, instalmentCost, instalmentCount: count });
  const cash = planTotal({ cost: costCash, instalmentCost: instalmentCostCash, instalmentCount: count });
  const isCredit = first?.stripeProductTypeId === ProductType.Credit;
  const pair = (card: number, inCash: number): SummaryLine[] =>
    inMinor(card) === inMinor(inCash)
      ? [{ key: 'totalCost', amount: fromMinor(inMinor(card)) }]
      : [
          { key: 'totalCardCost', amount: fromMinor(inMinor(card)) },
          { key: 'totalCashCost', amount: fromMinor(inMinor(inCash)) },
        ];
  return {
    titles: invoiceProducts.map(({ title }) => title),
    concession: concession ? first?.displayName || concession.concessionType : '',
    totals: pair(online, cash),
    ...(count > 1 && {
      plan: {
        number: instalmentNumber(invoice),
        count,
        first: cost,
        later: instalmentCost,
        period: Math.max(1, first?.instalmentPeriod ?? 1),
        unit: first?.instalmentPeriodType ?? 'MONTHS',
      },
    }),
    ...(amendedAmountTimestamp > 1 &&
      !isCredit && { adjusted: { reason: notes, amounts: pair(amount, amountCash) } }),
  };
}
