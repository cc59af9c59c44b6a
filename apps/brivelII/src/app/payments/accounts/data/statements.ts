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
export const isUncollectedInvoice = (line: StatementInvoice): boolean =>
  isOpenInvoice(line) && !isRemovedFromStatement(line) && !isForCancelledEvent(line);

export const hasUncollectedInvoices = ({
  stripeInvoices,
}: Pick<AutoPayStatement, 'stripeInvoices'>): boolean => stripeInvoices.some(isUncollectedInvoice);

export const isDisputedInvoice = ({ stripeInvoiceId }: StatementInvoice, { disputeData }: AutoPayStatement) =>
  !!disputeData?.stripeInvoiceIds.includes(stripeInvoiceId);

/** Sorts the invoices of a statement: disputed ones first, and removed ones last. */
export function sortDisputed(
  lines: readonly StatementInvoice[],
  statement: AutoPayStatement,
): StatementInvoice[] {
  const place = (line: StatementInvoice) =>
    isRemovedFromStatement(line) ? 2 : isDisputedInvoice(line, statement) ? 0 : 1;
  return [...lines].sort((one, other) => place(one) - place(other));
}

/** What an invoice is for. Merchandise without sizes has "Fixed" at the end of its title, which is removed. */
export function getInvoiceName({ invoiceProducts: [first], description }: Invoice): string {
  if (!first) return description;
  if (first.stripeProductTypeId !== ProductType.Merchandise) return first.title;
  const [title, option] = [getMerchandiseTitle(first), getOptionName(first)];
  return option ? `${title} (${option})` : title;
}

export const getMerchandiseTitle = ({ title }: InvoiceProduct): string => title.replace(/ Fixed$/, '');

/** The name of the product. The selected option, such as a size, is in `lineOption()`. */
export const getProductTitle = (line: InvoiceProduct): string => {
  if (line.stripeProductTypeId === ProductType.Merchandise) return getMerchandiseTitle(line);
  return line.concession ? line.title : line.displayName || line.title;
};

/** The selected option, unless it is already part of the title. */
export function getSelectedOption(line: InvoiceProduct): string {
  const isOption = line.stripeProductTypeId === ProductType.Merchandise || !!line.concession;
  const option = isOption ? getOptionName(line) : '';
  return getProductTitle(line).includes(option) ? '' : option;
}

/** The size or colour that was ordered. */
export const getOptionName = ({ displayName, concession }: InvoiceProduct): string =>
  displayName || concession?.concessionType || '';
