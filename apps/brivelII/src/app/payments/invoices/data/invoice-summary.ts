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
  /** The names of the concessions that the invoice contains. */
  concession: string;
  totals: SummaryLine[];
  plan?: InstalmentPlan;
  /** The amounts after the club has changed them. */
  adjusted?: { reason: string; amounts: SummaryLine[] };
}

interface InstalmentPlan {
  /** 1 if the invoice is for the first instalment. */
  number: number;
  /** How many instalments there are. */
  count: number;
  /** The amount of the first instalment. */
  first: number;
  /** The amount of each later instalment. */
  later: number;
  /** The time between two instalments, in the unit below. */
  period: number;
  unit: string;
}

export function invoiceSummary(invoice: Invoice): InvoiceSummary {
  const { amount, amountCash = amount, amendedAmountTimestamp = -1, notes = '' } = invoice;
  const [firstProduct] = invoice.invoiceProducts;
  const products = invoiceLines(invoice);
  const invoiceTotals = totalLines(amount, amountCash);
  const summary: InvoiceSummary = {
    title: invoiceTitle(invoice),
    concession: concessionNames(products),
    totals: products.length
      ? totalLines(sumPrices(products, planTotal), sumPrices(products, planTotalInCash))
      : invoiceTotals,
  };

  const hasInstalments = (firstProduct?.instalmentCount ?? 1) > 1;
  if (firstProduct && hasInstalments) {
    summary.plan = instalmentPlan(invoice, firstProduct);
  }
  const isCredit = firstProduct?.stripeProductTypeId === ProductType.Credit;
  const isAdjusted = amendedAmountTimestamp > 1;
  if (isAdjusted && !isCredit) {
    summary.adjusted = { reason: notes, amounts: invoiceTotals };
  }
  return summary;
}

/** Returns one line with the total, or two lines if the price in cash is different. */
function totalLines(cardTotal: number, cashTotal: number): SummaryLine[] {
  const roundedCardTotal = roundToPence(cardTotal);
  const roundedCashTotal = roundToPence(cashTotal);
  if (roundedCardTotal === roundedCashTotal) return [{ key: 'totalCost', amount: roundedCardTotal }];

  return [
    { key: 'totalCardCost', amount: roundedCardTotal },
    { key: 'totalCashCost', amount: roundedCashTotal },
  ];
}

const roundToPence = (amount: number) => fromMinorUnits(toMinorUnits(amount));

function concessionNames(products: InvoiceProduct[]): string {
  const names = products.flatMap((product) => {
    if (!product.concession) return [];
    return product.displayName || product.concession.concessionType;
  });
  return [...new Set(names)].join(', ');
}

function instalmentPlan(invoice: Invoice, firstProduct: InvoiceProduct): InstalmentPlan {
  const products = invoiceLines(invoice);
  return {
    number: instalmentNumber(invoice),
    count: firstProduct.instalmentCount ?? 1,
    first: sumPrices(products, (product) => product.cost),
    later: sumPrices(products, (product) => product.instalmentCost ?? product.cost),
    period: Math.max(1, firstProduct.instalmentPeriod ?? 1),
    unit: firstProduct.instalmentPeriodType ?? 'MONTHS',
  };
}

function sumPrices(products: InvoiceProduct[], priceOf: (product: InvoiceProduct) => number): number {
  return sumAmounts(products.map(priceOf));
}

/** The total of all instalments for somebody who pays in cash. Without a price in cash, the price online applies. */
function planTotalInCash(product: InvoiceProduct): number {
  const { cost, costCash = cost, instalmentCost = cost, instalmentCount } = product;
  const hasCashPrice = costCash !== cost;
  const defaultInstalmentCost = hasCashPrice ? costCash : instalmentCost;
  const instalmentCostInCash = product.instalmentCostCash ?? defaultInstalmentCost;
  return planTotal({ cost: costCash, instalmentCost: instalmentCostInCash, instalmentCount });
}
