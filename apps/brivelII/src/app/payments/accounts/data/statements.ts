import { isForCancelledEvent, isOpenInvoice } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';

type Line = AutoPayStatement['stripeInvoices'][number];

/** The last try to take it was in vain. */
export const hasFailed = ({ failed, paid }: AutoPayStatement) => failed > 0 && failed > paid;

export const isRemoved = ({ deleted = -1 }: Line) => deleted !== -1;

/**
 * Still to be taken. Other lines were paid in another way, or are about to be, or the club let go of them, or of their
 * event.
 */
export const isOpenLine = (line: Line): boolean =>
  isOpenInvoice(line) && !isRemoved(line) && !isForCancelledEvent(line);

export const hasOpenLines = ({ stripeInvoices }: Pick<AutoPayStatement, 'stripeInvoices'>): boolean =>
  stripeInvoices.some(isOpenLine);

export const isDisputedLine = ({ stripeInvoiceId }: Line, { disputeData }: AutoPayStatement) =>
  !!disputeData?.stripeInvoiceIds.includes(stripeInvoiceId);

/** What a member objects to comes first, and what was taken off the statement last. */
export function sortDisputed(lines: readonly Line[], statement: AutoPayStatement): Line[] {
  const place = (line: Line) => (isRemoved(line) ? 2 : isDisputedLine(line, statement) ? 0 : 1);
  return [...lines].sort((one, other) => place(one) - place(other));
}

/** What an invoice is for. The club's shop marks items without a choice of sizes as "Fixed". */
export function invoiceName({ invoiceProducts: [first], description }: Invoice): string {
  if (!first) return description;
  if (first.stripeProductTypeId !== ProductType.Merchandise) return first.title;
  const [title, option] = [goodsTitle(first), optionOf(first)];
  return option ? `${title} (${option})` : title;
}

export const goodsTitle = ({ title }: InvoiceProduct): string => title.replace(/ Fixed$/, '');

/** Of an option the product's own name; the option's stands beside it. */
export const lineTitle = (line: InvoiceProduct): string => {
  if (line.stripeProductTypeId === ProductType.Merchandise) return goodsTitle(line);
  return line.concession ? line.title : line.displayName || line.title;
};

/** What the title doesn't say already. */
export function lineOption(line: InvoiceProduct): string {
  const isOption = line.stripeProductTypeId === ProductType.Merchandise || !!line.concession;
  const option = isOption ? optionOf(line) : '';
  return lineTitle(line).includes(option) ? '' : option;
}

/** Which size or colour: whoever hands the goods out has to know. */
export const optionOf = ({ displayName, concession }: InvoiceProduct): string =>
  displayName || concession?.concessionType || '';
