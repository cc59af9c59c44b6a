import { isOwed } from '@common/invoices';
import { relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { Invoice, PaidFor } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';

/** What members have to pay, as the lists of payments show it. */
export interface PaymentsDueSummary {
  clubSeasons: ClubSeason[];
  /** Those to show as due. */
  dueInvoices: Invoice[];
  /** Every one whose day has come. */
  onlyDueInvoices: Invoice[];
  /** The next one first. */
  upcomingInvoices: Invoice[];
  paymentsDueCount: number;
  /** Those that somebody has to pay now. */
  paymentsDueCountNotPending: number;
  /** Something was put off that the monthly payment won't take. */
  outstandingDeferredPayments: boolean;
  /** They can be paid together: all go to one account, and nobody has to choose a team first. */
  sameSellerAccounts: boolean;
}

/** Of invoices that are paid, on their way or put off: all, none, or only those. */
export type Settled = 'shown' | 'hidden' | 'only';

export interface InvoiceRules {
  isSettled: (invoice: Invoice) => boolean;
  isDeferred: (invoice: Invoice) => boolean;
  isAutoPayable: (invoice: Invoice) => boolean;
}

export function summaryOf(
  invoices: readonly Invoice[],
  clubSeasons: readonly ClubSeason[],
  rules: InvoiceRules,
  settled: Settled = 'shown',
): PaymentsDueSummary {
  const now = Date.now();
  const seasons = new Map(clubSeasons.map((season) => [season.clubSeasonId, season]));
  const byId = new Map(invoices.map((invoice) => [invoice.stripeInvoiceId, invoice]));
  const isShown = (invoice: Invoice) =>
    settled === 'shown' || rules.isSettled(invoice) === (settled === 'only');
  const isDue = ({ paymentDueTimestamp }: Invoice) => paymentDueTimestamp <= now;
  const withSeason = (invoice: Invoice): Invoice => ({
    ...invoice,
    season: seasons.get(invoice.clubSeasonId),
  });

  const dueInvoices = invoices
    .filter((invoice) => (settled === 'only' || isDue(invoice)) && isShown(invoice))
    .map(withSeason);
  const upcomingInvoices = invoices
    .filter((invoice) => !isDue(invoice) && isShown(invoice))
    .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp)
    .map((invoice) => {
      const first = byId.get(invoice.firstInstalmentInvoiceId ?? 0);
      return { ...withSeason(invoice), ...(first && isOwed(first) && { firstInvoiceNotPaid: true }) };
    });
  const onlyDueInvoices = invoices.filter(isDue);
  const accounts = new Set(dueInvoices.map(({ stripeConnectedAccountId }) => stripeConnectedAccountId));
  return {
    clubSeasons: [...clubSeasons],
    dueInvoices,
    onlyDueInvoices,
    upcomingInvoices,
    paymentsDueCount: dueInvoices.length,
    paymentsDueCountNotPending: onlyDueInvoices.filter((one) => isOwed(one) && !rules.isSettled(one)).length,
    outstandingDeferredPayments: invoices.some(
      (invoice) =>
        (invoice.deferred ?? 0) > 0 &&
        invoice.paidTimestamp < 1 &&
        rules.isDeferred(invoice) &&
        !rules.isAutoPayable(invoice),
    ),
    sameSellerAccounts: accounts.size === 1 && !dueInvoices.some(needsTeams),
  };
}

const needsTeams = ({ userTeams, invoiceProducts: [first] }: Invoice) =>
  !userTeams && !!first?.boughtContactLabelIds?.length;

/** Whether an event's invoice is for others than who pays it. */
export const isForOthers = ({ invoiceEvent, stripeInvoiceItems, userAccountId }: Invoice) =>
  !!invoiceEvent &&
  (stripeInvoiceItems.length > 1 || stripeInvoiceItems.some((item) => item.userAccountId !== userAccountId));

export function guestsOf(
  { stripeInvoiceItems }: Invoice,
  find: (userAccountId: number) => Contact | undefined,
): PaidFor[] {
  return stripeInvoiceItems.flatMap(({ userAccountId, notes }): PaidFor[] => {
    const contact = userAccountId > 0 ? find(userAccountId) : undefined;
    if (contact) return [{ userAccountId, user: { contact }, name: '' }];
    return notes ? [{ userAccountId, user: null, name: notes }] : [];
  });
}

/** Whose invoice it is has to be said where a family's may be in one list. */
export function showsPayer(
  payer: Pick<Contact, 'userAccountId' | 'dependants'>,
  target: number | number[],
  addressBookId: number,
): boolean {
  return target !== payer.userAccountId || relativeIds(payer.dependants, addressBookId).length > 0;
}
