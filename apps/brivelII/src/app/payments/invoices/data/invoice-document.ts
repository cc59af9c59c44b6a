import { chargedAmount, includedTax, invoiceLines } from '@common/invoices';
import { fromMinorUnits, roundToPayableAmount, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { lineOption, lineTitle } from '../../accounts/data/statements';

export type InvoiceStatus = 'PAID' | 'DUE' | 'REFUNDED' | 'MOVED';

/** The content of a printed invoice. */
export interface InvoiceDocument {
  status: InvoiceStatus;
  /** When the invoice was paid, refunded or moved, or when it is due. */
  statusTime: number;
  isCredit: boolean;
  lines: { title: string; description: string; amount: number; vat: number; concession: string }[];
  subTotal: number;
  /** The VAT rate in per cent, if there is any VAT. */
  vatRate?: number;
  vat: number;
  total: number;
  /** The price in cash, if it differs and the invoice isn't paid yet. */
  cashTotal?: number;
  /** Whether the amount differs from the product's price. */
  isAdjusted: boolean;
}

export function createInvoiceDocument(invoice: Invoice): InvoiceDocument {
  const { amount, amountCash = amount, amountVat = 0, invoiceProducts } = invoice;
  const kind = invoiceProducts[0]?.stripeProductTypeId;
  const isCredit = kind === ProductType.Credit;
  const isBack = invoice.refundedTimestamp > -1;
  const back = invoice.isMoved ? 'MOVED' : 'REFUNDED';
  const status: InvoiceStatus = isBack ? back : invoice.paidTimestamp > -1 ? 'PAID' : 'DUE';
  const isCash = status === 'PAID' && invoice.paymentType === 'CASH';
  const vatLine = invoiceProducts.find(({ vat = 0 }) => vat > 0);
  const isLater = (invoice.firstInstalmentInvoiceId ?? 0) > 0;
  const tax = isCredit ? 0 : amountVat;
  return {
    status,
    statusTime: {
      PAID: invoice.paidTimestamp,
      DUE: invoice.paymentDueTimestamp,
      REFUNDED: invoice.refundedTimestamp,
      MOVED: invoice.refundedTimestamp,
    }[status],
    isCredit,
    lines: invoiceLines(invoice).map((line) => {
      const online = isLater ? (line.instalmentCost ?? line.cost) : line.cost;
      const cash = isLater ? (line.instalmentCostCash ?? online) : (line.costCash ?? online);
      const asked = isCash ? cash : online;
      return {
        title: lineTitle(line),
        description: line.description ?? '',
        amount: asked,
        vat: isCredit ? 0 : roundToPayableAmount(includedTax(asked, line.vat), invoice.currency),
        concession: lineOption(line),
      };
    }),
    subTotal: isCredit ? amount : sumAmounts([chargedAmount(invoice), -tax]),
    ...(tax && vatLine && { vatRate: fromMinorUnits(toMinorUnits((vatLine.vat ?? 0) * 100)) }),
    vat: tax,
    total: chargedAmount(invoice),
    ...(status === 'DUE' &&
      !isCredit &&
      kind !== ProductType.Fine &&
      amountCash !== chargedAmount(invoice) && { cashTotal: amountCash }),
    isAdjusted: (invoice.amendedAmountTimestamp ?? -1) > 1 && !isCredit,
  };
}
