import { isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';

type StatementInvoice = AutoPayStatement['stripeInvoices'][number];

/** Whether the last attempt to collect the payment has failed. */
export const hasFailed = ({ failed, paid }: AutoPayStatement) => failed > 0 && failed > paid;

export const isRemovedFromStatement = ({ deleted = -1 }: StatementInvoice) => deleted !== -1;

/**
 * Whether an invoice still has to be collected. Otherwise, it was paid in another way, is being paid, or was cancelled
 * by the club.
 */
export const isUncollectedInvoice = (invoice: StatementInvoice): boolean =>
  isOpenInvoice(invoice) && !isRemovedFromStatement(invoice) && !isForCancelledEvent(invoice);

export const hasUncollectedInvoices = ({
  stripeInvoices,
}: Pick<AutoPayStatement, 'stripeInvoices'>): boolean => stripeInvoices.some(isUncollectedInvoice);

export const isDisputedInvoice = ({ stripeInvoiceId }: StatementInvoice, { disputeData }: AutoPayStatement) =>
  !!disputeData?.stripeInvoiceIds.includes(stripeInvoiceId);

/** Sorts the invoices of a statement: disputed ones first, and removed ones last. */
export function sortDisputed(
  invoices: readonly StatementInvoice[],
  statement: AutoPayStatement,
): StatementInvoice[] {
  const removedInvoices = invoices.filter((invoice) => isRemovedFromStatement(invoice));
  const currentInvoices = invoices.filter((invoice) => !isRemovedFromStatement(invoice));
  return [
    ...currentInvoices.filter((invoice) => isDisputedInvoice(invoice, statement)),
    ...currentInvoices.filter((invoice) => !isDisputedInvoice(invoice, statement)),
    ...removedInvoices,
  ];
}

/** What an invoice is for. Merchandise without sizes has "Fixed" at the end of its title, which is removed. */
export function getInvoiceName({ invoiceProducts, description }: Invoice): string {
  const [product] = invoiceProducts;
  if (!product) return description;

  const isMerchandise = product.stripeProductTypeId === ProductType.Merchandise;
  if (!isMerchandise) return product.title;

  const title = getMerchandiseTitle(product);
  const option = getOptionName(product);
  return option ? `${title} (${option})` : title;
}

export const getMerchandiseTitle = ({ title }: InvoiceProduct): string => title.replace(/ Fixed$/, '');

/** The name of the product. The selected option, such as a size, is in `getSelectedOption()`. */
export const getProductTitle = (product: InvoiceProduct): string => {
  if (product.stripeProductTypeId === ProductType.Merchandise) return getMerchandiseTitle(product);
  if (product.concession) return product.title;
  return product.displayName || product.title;
};

/** The selected option, unless it is already part of the title. */
export function getSelectedOption(product: InvoiceProduct): string {
  const isMerchandise = product.stripeProductTypeId === ProductType.Merchandise;
  const hasOptions = isMerchandise || !!product.concession;
  const option = hasOptions ? getOptionName(product) : '';
  const isPartOfTitle = getProductTitle(product).includes(option);
  return isPartOfTitle ? '' : option;
}

/** The size or colour that was ordered. */
export const getOptionName = ({ displayName, concession }: InvoiceProduct): string =>
  displayName || concession?.concessionType || '';
