import { isOwed, isPayable } from '@common/invoices';
import { relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { Invoice, PaidFor } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';

/** The payments of members, as the lists show them. */
export interface PaymentsDueSummary {
  clubSeasons: ClubSeason[];
  /** The invoices to show as due. */
  dueInvoices: Invoice[];
  /** All invoices whose due date has passed. */
  onlyDueInvoices: Invoice[];
  /** Later invoices, beginning with the next one. */
  upcomingInvoices: Invoice[];
  paymentsDueCount: number;
  /** The number of invoices that somebody has to pay now. */
  paymentsDueCountNotPending: number;
  /** Whether there are deferred payments that aren't paid monthly. */
  outstandingDeferredPayments: boolean;
  /** Whether all invoices can be paid together. They need the same account, and no choice of teams. */
  sameSellerAccounts: boolean;
}

/**
 * What a list does with invoices that were paid or deferred, or are being paid. With "only", it leaves out all other
 * invoices.
 */
export type SettledFilter = 'shown' | 'hidden' | 'only';

export interface InvoiceRules {
  isSettled: (invoice: Invoice) => boolean;
  isDeferred: (invoice: Invoice) => boolean;
  isAutoPayable: (invoice: Invoice) => boolean;
}

export function createPaymentsDueSummary(
  invoices: readonly Invoice[],
  clubSeasons: readonly ClubSeason[],
  rules: InvoiceRules,
  settledFilter: SettledFilter = 'shown',
): PaymentsDueSummary {
  const now = Date.now();
  const isDue = (invoice: Invoice) => invoice.paymentDueTimestamp <= now;
  const isShown = (invoice: Invoice) => {
    if (settledFilter === 'shown') return true;
    return rules.isSettled(invoice) === (settledFilter === 'only');
  };
  const seasonsById = new Map(clubSeasons.map((season) => [season.clubSeasonId, season]));
  const withSeason = (invoice: Invoice): Invoice => ({
    ...invoice,
    season: seasonsById.get(invoice.clubSeasonId),
  });

  const invoicesById = new Map(invoices.map((invoice) => [invoice.stripeInvoiceId, invoice]));
  const onlyDueInvoices = invoices.filter(isDue);
  // Deferred payments and those in progress are listed together, even if some are due later.
  const listedInvoices = settledFilter === 'only' ? invoices : onlyDueInvoices;
  const dueInvoices = listedInvoices.filter(isShown).map(withSeason);
  const upcomingInvoices = invoices
    .filter((invoice) => !isDue(invoice) && isShown(invoice))
    .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp)
    .map((invoice) => markUnpaidFirstInstalment(withSeason(invoice), invoicesById));

  const invoicesToPay = onlyDueInvoices.filter((invoice) => isOwed(invoice) && !rules.isSettled(invoice));
  const accountIds = new Set(dueInvoices.map((invoice) => invoice.stripeConnectedAccountId));
  return {
    clubSeasons: [...clubSeasons],
    dueInvoices,
    onlyDueInvoices,
    upcomingInvoices,
    paymentsDueCount: dueInvoices.length,
    paymentsDueCountNotPending: invoicesToPay.length,
    outstandingDeferredPayments: invoices.some((invoice) => isOutstandingDeferredPayment(invoice, rules)),
    sameSellerAccounts: accountIds.size === 1 && !dueInvoices.some(needsTeamChoice),
  };
}

/** Later instalments can't be paid before the first one, so they are marked while that is unpaid. */
function markUnpaidFirstInstalment(invoice: Invoice, invoicesById: ReadonlyMap<number, Invoice>): Invoice {
  const firstInstalment = invoicesById.get(invoice.firstInstalmentInvoiceId ?? 0);
  const isFirstUnpaid = !!firstInstalment && isPayable(firstInstalment);
  return isFirstUnpaid ? { ...invoice, firstInvoiceNotPaid: true } : invoice;
}

function isOutstandingDeferredPayment(invoice: Invoice, rules: InvoiceRules): boolean {
  const wasDeferred = (invoice.deferred ?? 0) > 0;
  const isUnpaid = invoice.paidTimestamp < 1;
  return wasDeferred && isUnpaid && rules.isDeferred(invoice) && !rules.isAutoPayable(invoice);
}

/** Whether the payer first has to choose the teams that they join with this payment. */
function needsTeamChoice({ userTeams, invoiceProducts: [product] }: Invoice): boolean {
  const joinsTeams = !!product?.boughtContactLabelIds?.length;
  return joinsTeams && !userTeams;
}

/** Whether an event's invoice is for anybody besides the payer. */
export function isEventInvoiceForOthers(invoice: Invoice): boolean {
  const { invoiceEvent, stripeInvoiceItems, userAccountId: payerId } = invoice;
  const hasSeveralItems = stripeInvoiceItems.length > 1;
  const hasItemForOther = stripeInvoiceItems.some((item) => item.userAccountId !== payerId);
  return !!invoiceEvent && (hasSeveralItems || hasItemForOther);
}

/** The people that an event's invoice is for. Guests who aren't members only have a name. */
export function guestsOf(
  { stripeInvoiceItems }: Invoice,
  findContact: (userAccountId: number) => Contact | undefined,
): PaidFor[] {
  return stripeInvoiceItems.flatMap(({ userAccountId, notes: guestName }): PaidFor[] => {
    const contact = userAccountId > 0 ? findContact(userAccountId) : undefined;
    if (contact) return [{ userAccountId, user: { contact }, name: '' }];
    return guestName ? [{ userAccountId, user: null, name: guestName }] : [];
  });
}

/** Whether a list shows the payer of each invoice, because it may contain those of a whole family. */
export function shouldShowPayer(
  payer: Pick<Contact, 'userAccountId' | 'dependants'>,
  listedIds: number | number[],
  addressBookId: number,
): boolean {
  const isOnlyForPayer = listedIds === payer.userAccountId;
  const hasDependants = relativeIds(payer.dependants, addressBookId).length > 0;
  return !isOnlyForPayer || hasDependants;
}
