import { instalmentNumber, invoiceLines, invoiceTitle, planTotal } from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';

/** A line with a label and an amount. `key` is the translation key of the label. */
export interface SummaryLine {
  key: string;
  amount: number;
}

/** The total of an invoice, and its instalments. */
export interface InvoiceSummary {
  title: string;
  concession: string;
  totals: SummaryLine[];
  /** The amounts of the first and the later instalments. */
  plan?: { number: number; count: number; first: number; later: number; period: number; unit: string };
  adjusted?: { reason: string; amounts: SummaryLine[] };
}

export function invoiceSummary(invoice: Invoice): InvoiceSummary {
  const { invoiceProducts, amount, amountCash = amount, amendedAmountTimestamp = -1, notes = '' } = invoice;
  const [first] = invoiceProducts;
  const count = first?.instalmentCount ?? 1;
  const lines = invoiceLines(invoice);
  const total = (priceOf: (line: InvoiceProduct) => number) => sumAmounts(lines.map(priceOf));
  const isCredit = first?.stripeProductTypeId === ProductType.Credit;
  const pair = (card: number, inCash: number): SummaryLine[] =>
    toMinorUnits(card) === toMinorUnits(inCash)
      ? [{ key: 'totalCost', amount: fromMinorUnits(toMinorUnits(card)) }]
      : [
          { key: 'totalCardCost', amount: fromMinorUnits(toMinorUnits(card)) },
          { key: 'totalCashCost', amount: fromMinorUnits(toMinorUnits(inCash)) },
        ];
  return {
    title: invoiceTitle(invoice),
    concession: [
      ...new Set(
        lines.flatMap((line) => (line.concession ? line.displayName || line.concession.concessionType : [])),
      ),
    ].join(', '),
    totals: lines.length ? pair(total(planTotal), total(planTotalInCash)) : pair(amount, amountCash),
    ...(count > 1 && {
      plan: {
        number: instalmentNumber(invoice),
        count,
        first: total(({ cost }) => cost),
        later: total(({ cost, instalmentCost = cost }) => instalmentCost),
        period: Math.max(1, first?.instalmentPeriod ?? 1),
        unit: first?.instalmentPeriodType ?? 'MONTHS',
      },
    }),
    ...(amendedAmountTimestamp > 1 &&
      !isCredit && { adjusted: { reason: notes, amounts: pair(amount, amountCash) } }),
  };
}

function planTotalInCash({ cost, costCash = cost, ...line }: InvoiceProduct): number {
  const { instalmentCount, instalmentCost = cost } = line;
  const { instalmentCostCash = costCash === cost ? instalmentCost : costCash } = line;
  return planTotal({ cost: costCash, instalmentCost: instalmentCostCash, instalmentCount });
}
