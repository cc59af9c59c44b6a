import { cashCollectorId, chargedAmount, isPaymentExpected, isSettledByCredit } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice, InvoiceItem } from '@common/wire/payments/invoices';

/** The state of an invoice for an event. */
export type ReviewSection = 'paid' | 'refunded' | 'moved' | 'pending' | 'owing';

export interface PaymentReviewRow {
  eventStatus: ReviewSection;
  invoice: Invoice;
  contact?: Contact;
  isFine: boolean;
  isPass: boolean;
  /** Whether the monthly payment will pay this invoice. */
  paidWithAutoPay: boolean;
  guestsPaidFor: GuestPaidFor[];
}

/** Another person for whom the invoice is paid: a member, or a guest with a name. */
export interface GuestPaidFor {
  user?: Contact;
  name: string;
  product: InvoiceItem['stripeInvoiceProduct'];
}

type FindMember = (userAccountId: number) => Contact | undefined;

/** The invoices of an event: fees first, then passes, then fines, each by the payers' last names. */
export function paymentReviewRows(
  { paidInvoices, owingInvoices }: EventInvoiceSummary,
  find: FindMember,
  isTakenMonthly: (invoice: Invoice, payer: Contact) => boolean,
): PaymentReviewRow[] {
  const row = (invoice: Invoice, eventStatus: ReviewSection, paidWithAutoPay = false): PaymentReviewRow => ({
    eventStatus,
    invoice,
    paidWithAutoPay,
    contact: find(invoice.userAccountId),
    isFine: hasProductType(invoice, ProductType.Fine),
    isPass: hasProductType(invoice, ProductType.Pass),
    guestsPaidFor: guestsPaidFor(invoice, find),
  });
  const rows = [
    ...owingInvoices.map((invoice) => {
      const payer = find(invoice.userAccountId);
      const isMonthly = !!payer?.address.autoPayerId && isTakenMonthly(invoice, payer);
      return row(invoice, isMonthly ? 'paid' : isPaymentExpected(invoice) ? 'pending' : 'owing', isMonthly);
    }),
    ...paidInvoices.map((invoice) => {
      const isBack = invoice.refundedTimestamp > -1;
      return row(invoice, !isBack ? 'paid' : invoice.isMoved ? 'moved' : 'refunded');
    }),
  ];
  const rank = ({ isFine, isPass }: PaymentReviewRow) => (isFine ? 2 : isPass ? 1 : 0);
  const name = ({ contact }: PaymentReviewRow) => contact?.lastName.toLowerCase() ?? '';
  return rows.sort(
    (a, b) => rank(a) - rank(b) || Number(!name(a)) - Number(!name(b)) || collator.compare(name(a), name(b)),
  );
}

const collator = new Intl.Collator();
const hasProductType = ({ invoiceProducts }: Invoice, kind: ProductType) =>
  invoiceProducts[0]?.stripeProductTypeId === kind;

function guestsPaidFor(
  { stripeInvoiceItems: items, userAccountId: payer }: Invoice,
  find: FindMember,
): GuestPaidFor[] {
  if (items.length < 2 && (!items[0] || items[0].userAccountId === payer)) return [];
  return items.flatMap(({ userAccountId, notes, stripeInvoiceProduct: product }) => {
    const user = userAccountId > 0 ? find(userAccountId) : undefined;
    return user || notes ? [{ user, name: user ? '' : (notes ?? ''), product }] : [];
  });
}

export interface ReviewTotals {
  /** The number of invoices in each state. */
  counts: Record<ReviewSection, number>;
  /** Includes what the monthly payments will take. */
  totalPaid: number;
  /** Doesn't include what the monthly payments will take. */
  totalPaidInBank: number;
  totalPaidAutoPay: number;
  /** The invoices for which no payment has been started. */
  totalOutstanding: number;
  totalPending: number;
}

export function paymentReviewTotals(rows: readonly PaymentReviewRow[]): ReviewTotals {
  const of = (section: ReviewSection) => rows.filter(({ eventStatus }) => eventStatus === section);
  const total = (some: readonly PaymentReviewRow[]) =>
    sumAmounts(some.flatMap(({ invoice }) => (isSettledByCredit(invoice) ? [] : chargedAmount(invoice))));
  const [paid, pending, owing] = [of('paid'), of('pending'), of('owing')];
  return {
    counts: {
      paid: paid.length,
      refunded: of('refunded').length,
      moved: of('moved').length,
      pending: pending.length,
      owing: owing.length,
    },
    totalPaid: total(paid),
    totalPaidInBank: total(paid.filter(({ paidWithAutoPay }) => !paidWithAutoPay)),
    totalPaidAutoPay: total(paid.filter(({ paidWithAutoPay }) => paidWithAutoPay)),
    totalOutstanding: total(owing),
    totalPending: total(pending),
  };
}

/**
 * The places that were paid for, or whose payment is on its way. Managers of one team see only its invoices, but the
 * server tells them the total.
 */
export function spacesSold(
  summary: EventInvoiceSummary | undefined,
  event?: Pick<EventFixture, 'spacesTaken'>,
): number {
  const { paidInvoices = [], owingInvoices = [], spacesTaken } = summary ?? {};
  const known = [
    ...paidInvoices.filter(({ refundedTimestamp }) => refundedTimestamp === -1),
    ...owingInvoices.filter(isPaymentExpected),
  ].reduce((places, { stripeInvoiceItems }) => places + stripeInvoiceItems.length, 0);
  return spacesTaken ?? (known || (event?.spacesTaken ?? 0));
}

/** How much was paid in each way, who collected the cash, and who created the match fees. */
export interface TreasurerSummary {
  cashCollected: number;
  stripeCollected: number;
  goCardlessCollected: number;
  bacsCollected: number;
  posCollected: number;
  cashCollectors: { contact: Contact; cashCollected: number }[];
  matchFeeCreator: Contact[];
}

export function treasurerSummary(rows: readonly PaymentReviewRow[], find: FindMember): TreasurerSummary {
  const paid = rows
    .filter(({ eventStatus, paidWithAutoPay }) => eventStatus === 'paid' && !paidWithAutoPay)
    .map(({ invoice }) => invoice);
  const by = (type: Invoice['paymentType'], invoices = paid) =>
    sumAmounts(invoices.filter(({ paymentType }) => paymentType === type).map(chargedAmount));
  const known = (ids: number[]) => [...new Set(ids)].flatMap((id) => find(id) ?? []);
  const cash = paid.filter(({ paymentType }) => paymentType === 'CASH');
  return {
    cashCollected: by('CASH'),
    stripeCollected: by('STRIPE'),
    goCardlessCollected: by('GOCARDLESS'),
    bacsCollected: by('BACS'),
    posCollected: by('POS'),
    cashCollectors: known(cash.map(cashCollectorId)).map((contact) => ({
      contact,
      cashCollected: by(
        'CASH',
        cash.filter((invoice) => cashCollectorId(invoice) === contact.userAccountId),
      ),
    })),
    matchFeeCreator: known(
      rows
        .filter(({ invoice }) => hasProductType(invoice, ProductType.MatchFee))
        .map(({ invoice }) => invoice.creatorId ?? 0),
    ),
  };
}

export interface TeamTicketGroup {
  contactLabelId: number;
  /** The name of the team. Empty for people who are on none of the event's teams. */
  name: string;
  attendees: { contact: Contact; ticketInfo?: PaymentReviewRow }[];
  attendeesPaidLength: number;
  attendeesNotPaidLength: number;
  attendeesLength: number;
}

/** The group of people who are on none of the event's teams. */
const NO_TEAM_ID = 999;

/**
 * Groups the invited people and their tickets by team. People on several of the event's teams are in the first of them.
 */
export function ticketsByTeam(
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
  invited: readonly EventUser[],
  rows: readonly PaymentReviewRow[],
  labelTree: readonly ContactLabel[],
  find: FindMember,
): TeamTicketGroup[] {
  const group = (contactLabelId: number, name: string, labelIds: number[] = []) => ({
    contactLabelId,
    name,
    labelIds,
    attendees: [] as TeamTicketGroup['attendees'],
  });
  const groups = labelTree
    .filter((label) => contactLabelIds.includes(label.contactLabelId))
    .map((label) => group(label.contactLabelId, label.name, withDescendantIds(label)));
  const others = group(NO_TEAM_ID, '');
  // A paid ticket counts, even if the person owes something else, such as a fine. Refunded invoices don't count.
  const rank = ({ isFine, eventStatus }: PaymentReviewRow) =>
    (isFine ? 2 : 0) + (eventStatus === 'paid' ? 0 : 1);
  const ranked = rows
    .filter(({ eventStatus }) => eventStatus !== 'refunded' && eventStatus !== 'moved')
    .sort((a, b) => rank(b) - rank(a));
  const tickets = new Map<number, PaymentReviewRow>();
  for (const row of ranked) {
    const { stripeInvoiceItems, userAccountId: payer } = row.invoice;
    for (const { userAccountId: id } of stripeInvoiceItems) {
      tickets.set(id, { ...row, invoice: invoicePartFor(row.invoice, id) });
    }
    tickets.set(payer, row);
  }
  for (const { userAccountId } of invited) {
    const contact = find(userAccountId);
    if (!contact) continue;
    const own = new Set(
      contact.addressLabels.filter((place) => place.deletedTimestamp === -1).map((one) => one.contactLabelId),
    );
    const team = groups.find(({ labelIds }) => labelIds.some((id) => own.has(id))) ?? others;
    team.attendees.push({ contact, ticketInfo: tickets.get(userAccountId) });
  }
  return [...groups, ...(others.attendees.length ? [others] : [])].map((team) => {
    const sold = team.attendees.filter(({ ticketInfo }) => ticketInfo);
    const paid = sold.filter(({ ticketInfo }) => ticketInfo?.eventStatus === 'paid').length;
    const counts = { attendeesPaidLength: paid, attendeesNotPaidLength: sold.length - paid };
    const { contactLabelId, name, attendees } = team;
    return { contactLabelId, name, attendees, ...counts, attendeesLength: attendees.length };
  });
}

/**
 * The part of an invoice that is for one person. Parents also pay for their children, and for guests without an
 * account.
 */
export function invoicePartFor(invoice: Invoice, userAccountId: number): Invoice {
  const { stripeInvoiceItems: all, userAccountId: payer } = invoice;
  const items = all.filter((item) => (item.userAccountId > 0 ? item.userAccountId : payer) === userAccountId);
  if (!items.length || items.length === all.length) return invoice;
  const invoiceProducts = items.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  return {
    ...invoice,
    invoiceProducts,
    stripeInvoiceItems: items,
    amount: sumAmounts(invoiceProducts.map(({ cost }) => cost)),
    amountCash: sumAmounts(invoiceProducts.map(({ cost, costCash = cost }) => costCash)),
  };
}

/** The ids of a section and of all teams in it, because a whole section can be invited. */
const withDescendantIds = ({ contactLabelId, childLabels = [] }: ContactLabel): number[] => [
  contactLabelId,
  ...childLabels.flatMap(withDescendantIds),
];

/** People who have paid, or for whom somebody has paid, but who aren't invited any more. */
export function paidButNotInvited(
  rows: readonly PaymentReviewRow[],
  invited: readonly EventUser[],
  find: FindMember,
): Contact[] {
  const there = new Set(invited.map(({ userAccountId }) => userAccountId));
  const ids = rows
    .filter(({ eventStatus }) => eventStatus === 'paid')
    .flatMap(({ invoice }) => invoice.stripeInvoiceItems.map(({ userAccountId }) => userAccountId))
    .filter((id) => id > 0 && !there.has(id));
  return [...new Set(ids)].flatMap((id) => find(id) ?? []);
}
