import { isOwed } from '@common/invoices';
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

/** Whether to include invoices that were paid or deferred or are being paid: all of them, none, or only those. */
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
  settled: SettledFilter = 'shown',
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
    sameSellerAccounts: accounts.size === 1 && !dueInvoices.some(needsTeamChoice),
  };
}

const needsTeamChoice = ({ userTeams, invoiceProducts: [first] }: Invoice) =>
  !userTeams && !!first?.boughtContactLabelIds?.length;

/** Whether an event's invoice is for anybody besides the payer. */
export const isEventInvoiceForOthers = ({ invoiceEvent, stripeInvoiceItems, userAccountId }: Invoice) =>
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

/** Whether a list shows the payer of each invoice, because it may contain those of a whole family. */
export function shouldShowPayer(
  payer: Pick<Contact, 'userAccountId' | 'dependants'>,
  target: number | number[],
  addressBookId: number,
): boolean {
  return target !== payer.userAccountId || relativeIds(payer.dependants, addressBookId).length > 0;
}
