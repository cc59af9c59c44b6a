/*
 * Turns an invoice into the values needed to print it. The status comes first, because it decides
 * which timestamp is shown and whether a cash price is offered. The totals come from the invoice
 * itself, while each line is priced separately from its product, so the lines aren't added up to
 * get the total. Credits show no VAT anywhere.
 */
import { chargedAmount, includedTax, invoiceLines } from '@common/invoices';
import { fromMinorUnits, roundToPayableAmount, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import { getProductTitle, getSelectedOption } from '../../accounts/data/statements';

export type InvoiceStatus = 'PAID' | 'DUE' | 'VOLUNTARY' | 'REFUNDED' | 'MOVED';

/** The content of a printed invoice. */
export interface InvoiceDocument {
  status: InvoiceStatus;
  /** When the invoice was paid, refunded or moved, or when it is due. -1 for a suggested donation. */
  statusTime: number;
  isCredit: boolean;
  lines: InvoiceDocumentLine[];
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

interface InvoiceDocumentLine {
  title: string;
  description: string;
  amount: number;
  vat: number;
  concession: string;
}

export function createInvoiceDocument(invoice: Invoice): InvoiceDocument {
  const { amount, amountCash = amount, amountVat = 0, invoiceProducts } = invoice;
  // The first product decides the type of the whole invoice. Without products, it is neither a
  // credit nor a fine.
  const productType = invoiceProducts[0]?.stripeProductTypeId;
  const isCredit = productType === ProductType.Credit;
  const isFine = productType === ProductType.Fine;
  const status = documentStatus(invoice);
  const total = chargedAmount(invoice);
  const vat = isCredit ? 0 : amountVat;
  const document: InvoiceDocument = {
    status,
    statusTime: statusTimeOf(invoice, status),
    isCredit,
    lines: invoiceLines(invoice).map((line) => documentLine(line, invoice, isCredit)),
    subTotal: isCredit ? amount : sumAmounts([total, -vat]),
    vat,
    total,
    isAdjusted: !isCredit && (invoice.amendedAmountTimestamp ?? -1) > 1,
  };

  const productWithVat = invoiceProducts.find((product) => (product.vat ?? 0) > 0);
  if (vat && productWithVat) {
    // The product's rate is a fraction, so 0.2 becomes 20. In floating point, 0.07 * 100 is
    // 7.000000000000001, hence the detour through minor units.
    const vatPercent = (productWithVat.vat ?? 0) * 100;
    document.vatRate = fromMinorUnits(toMinorUnits(vatPercent));
  }
  const canBePaidInCash = status === 'DUE' && !isCredit && !isFine;
  // With a total of 50 and a cash amount of 45, cashTotal is 45. If both are equal, it stays
  // undefined.
  if (canBePaidInCash && amountCash !== total) {
    document.cashTotal = amountCash;
  }
  return document;
}

function documentStatus(invoice: Invoice): InvoiceStatus {
  // This has to come before the check for payment, because a refunded invoice can still have its
  // paidTimestamp. A timestamp of -1 means that it hasn't happened.
  const isRefunded = invoice.refundedTimestamp > -1;
  if (isRefunded) return invoice.isMoved ? 'MOVED' : 'REFUNDED';
  if (invoice.paidTimestamp > -1) return 'PAID';
  return invoice.isSuggestedDonation ? 'VOLUNTARY' : 'DUE';
}

function statusTimeOf(invoice: Invoice, status: InvoiceStatus): number {
  if (status === 'PAID') return invoice.paidTimestamp;
  if (status === 'DUE') return invoice.paymentDueTimestamp;
  if (status === 'VOLUNTARY') return -1;
  // Refunded and moved invoices share this timestamp.
  return invoice.refundedTimestamp;
}

function documentLine(line: InvoiceProduct, invoice: Invoice, isCredit: boolean): InvoiceDocumentLine {
  const isLaterInstalment = (invoice.firstInstalmentInvoiceId ?? 0) > 0;
  const onlinePrice = isLaterInstalment ? (line.instalmentCost ?? line.cost) : line.cost;
  // A later instalment without its own cash price falls back to the online instalment price, not
  // to the full costCash.
  const cashPrice = (isLaterInstalment ? line.instalmentCostCash : line.costCash) ?? onlinePrice;
  const wasPaidInCash = documentStatus(invoice) === 'PAID' && invoice.paymentType === 'CASH';
  const amount = wasPaidInCash ? cashPrice : onlinePrice;
  const vat = roundToPayableAmount(includedTax(amount, line.vat), invoice.currency);
  return {
    title: getProductTitle(line),
    description: line.description ?? '',
    amount,
    vat: isCredit ? 0 : vat,
    concession: getSelectedOption(line),
  };
}
