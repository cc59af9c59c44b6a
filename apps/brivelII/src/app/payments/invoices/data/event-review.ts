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
  findMember: FindMember,
  isPaidMonthly: (invoice: Invoice, payer: Contact) => boolean,
): PaymentReviewRow[] {
  const createRow = (
    invoice: Invoice,
    eventStatus: ReviewSection,
    paidWithAutoPay = false,
  ): PaymentReviewRow => ({
    eventStatus,
    invoice,
    paidWithAutoPay,
    contact: findMember(invoice.userAccountId),
    isFine: hasProductType(invoice, ProductType.Fine),
    isPass: hasProductType(invoice, ProductType.Pass),
    guestsPaidFor: guestsPaidFor(invoice, findMember),
  });
  const owingRows = owingInvoices.map((invoice) => {
    const payer = findMember(invoice.userAccountId);
    const paidWithAutoPay = !!payer?.address.autoPayerId && isPaidMonthly(invoice, payer);
    if (paidWithAutoPay) return createRow(invoice, 'paid', true);
    return createRow(invoice, isPaymentExpected(invoice) ? 'pending' : 'owing');
  });
  const paidRows = paidInvoices.map((invoice) => createRow(invoice, paidInvoiceStatus(invoice)));
  return [...owingRows, ...paidRows].sort(compareRows);
}

function paidInvoiceStatus({ refundedTimestamp, isMoved }: Invoice): ReviewSection {
  const isRefunded = refundedTimestamp > -1;
  if (!isRefunded) return 'paid';
  return isMoved ? 'moved' : 'refunded';
}

/** Sorts invoices by their type, then by the payer's last name. Unknown payers come last. */
function compareRows(a: PaymentReviewRow, b: PaymentReviewRow): number {
  const typeDifference = typeOrder(a) - typeOrder(b);
  if (typeDifference) return typeDifference;

  const nameA = a.contact?.lastName.toLowerCase() ?? '';
  const nameB = b.contact?.lastName.toLowerCase() ?? '';
  const isKnownA = nameA !== '';
  const isKnownB = nameB !== '';
  if (isKnownA !== isKnownB) return isKnownA ? -1 : 1;
  return collator.compare(nameA, nameB);
}

function typeOrder({ isFine, isPass }: PaymentReviewRow): number {
  if (isFine) return 2;
  return isPass ? 1 : 0;
}

const collator = new Intl.Collator();
const hasProductType = ({ invoiceProducts }: Invoice, kind: ProductType) =>
  invoiceProducts[0]?.stripeProductTypeId === kind;

function guestsPaidFor(
  { stripeInvoiceItems, userAccountId: payerId }: Invoice,
  findMember: FindMember,
): GuestPaidFor[] {
  const isOnlyForPayer = stripeInvoiceItems.every((item) => item.userAccountId === payerId);
  if (isOnlyForPayer && stripeInvoiceItems.length < 2) return [];

  return stripeInvoiceItems.flatMap((item): GuestPaidFor[] => {
    const { userAccountId, notes, stripeInvoiceProduct: product } = item;
    const user = userAccountId > 0 ? findMember(userAccountId) : undefined;
    if (user) return [{ user, name: '', product }];
    return notes ? [{ user, name: notes, product }] : [];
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
  const rowsIn = (section: ReviewSection) => rows.filter(({ eventStatus }) => eventStatus === section);
  const totalOf = (someRows: readonly PaymentReviewRow[]) => {
    const invoices = someRows.map(({ invoice }) => invoice);
    return sumAmounts(invoices.filter((invoice) => !isSettledByCredit(invoice)).map(chargedAmount));
  };
  const [paid, pending, owing] = [rowsIn('paid'), rowsIn('pending'), rowsIn('owing')];
  return {
    counts: {
      paid: paid.length,
      refunded: rowsIn('refunded').length,
      moved: rowsIn('moved').length,
      pending: pending.length,
      owing: owing.length,
    },
    totalPaid: totalOf(paid),
    totalPaidInBank: totalOf(paid.filter(({ paidWithAutoPay }) => !paidWithAutoPay)),
    totalPaidAutoPay: totalOf(paid.filter(({ paidWithAutoPay }) => paidWithAutoPay)),
    totalOutstanding: totalOf(owing),
    totalPending: totalOf(pending),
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
  const { paidInvoices = [], owingInvoices = [], spacesTaken: serverTotal } = summary ?? {};
  const invoicesWithPlaces = [
    ...paidInvoices.filter(({ refundedTimestamp }) => refundedTimestamp === -1),
    ...owingInvoices.filter(isPaymentExpected),
  ];
  const countedPlaces = invoicesWithPlaces.flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems).length;
  const placesWithoutTotal = countedPlaces || (event?.spacesTaken ?? 0);
  return serverTotal ?? placesWithoutTotal;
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

export function treasurerSummary(
  rows: readonly PaymentReviewRow[],
  findMember: FindMember,
): TreasurerSummary {
  const receivedInvoices = rows
    .filter(({ eventStatus, paidWithAutoPay }) => eventStatus === 'paid' && !paidWithAutoPay)
    .map(({ invoice }) => invoice);
  const invoicesPaidBy = (type: Invoice['paymentType']) =>
    receivedInvoices.filter(({ paymentType }) => paymentType === type);
  const totalOf = (invoices: Invoice[]) => sumAmounts(invoices.map(chargedAmount));
  const membersWithIds = (ids: number[]) => [...new Set(ids)].flatMap((id) => findMember(id) ?? []);

  const cashInvoices = invoicesPaidBy('CASH');
  const cashCollectors = membersWithIds(cashInvoices.map(cashCollectorId)).map((contact) => ({
    contact,
    cashCollected: totalOf(
      cashInvoices.filter((invoice) => cashCollectorId(invoice) === contact.userAccountId),
    ),
  }));
  const matchFees = rows.filter(({ invoice }) => hasProductType(invoice, ProductType.MatchFee));
  return {
    cashCollected: totalOf(cashInvoices),
    stripeCollected: totalOf(invoicesPaidBy('STRIPE')),
    goCardlessCollected: totalOf(invoicesPaidBy('GOCARDLESS')),
    bacsCollected: totalOf(invoicesPaidBy('BACS')),
    posCollected: totalOf(invoicesPaidBy('POS')),
    cashCollectors,
    matchFeeCreator: membersWithIds(matchFees.map(({ invoice }) => invoice.creatorId ?? 0)),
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
  findMember: FindMember,
): TeamTicketGroup[] {
  const tickets = ticketsByPerson(rows);
  const createGroup = (contactLabelId: number, name: string, labelIds: number[]) => ({
    contactLabelId,
    name,
    labelIds,
    attendees: [] as TeamTicketGroup['attendees'],
  });
  const teamGroups = labelTree
    .filter((label) => contactLabelIds.includes(label.contactLabelId))
    .map((label) => createGroup(label.contactLabelId, label.name, withDescendantIds(label)));
  const groupWithoutTeam = createGroup(NO_TEAM_ID, '', []);
  for (const { userAccountId } of invited) {
    const contact = findMember(userAccountId);
    if (!contact) continue;
    const teamGroup = teamGroups.find(({ labelIds }) => isOnAnyTeam(contact, labelIds));
    const group = teamGroup ?? groupWithoutTeam;
    group.attendees.push({ contact, ticketInfo: tickets.get(userAccountId) });
  }
  const groups = groupWithoutTeam.attendees.length ? [...teamGroups, groupWithoutTeam] : teamGroups;
  return groups.map(({ contactLabelId, name, attendees }) => ({
    contactLabelId,
    name,
    attendees,
    ...countTickets(attendees),
  }));
}

const isOnAnyTeam = ({ addressLabels }: Contact, teamIds: number[]) =>
  addressLabels.some((place) => place.deletedTimestamp === -1 && teamIds.includes(place.contactLabelId));

function countTickets(attendees: TeamTicketGroup['attendees']) {
  const tickets = attendees.flatMap(({ ticketInfo }) => ticketInfo ?? []);
  const paidCount = tickets.filter(({ eventStatus }) => eventStatus === 'paid').length;
  return {
    attendeesPaidLength: paidCount,
    attendeesNotPaidLength: tickets.length - paidCount,
    attendeesLength: attendees.length,
  };
}

/** The most important invoice of each person who has one. Refunded invoices don't count. */
function ticketsByPerson(rows: readonly PaymentReviewRow[]): Map<number, PaymentReviewRow> {
  const tickets = new Map<number, PaymentReviewRow>();
  // Tickets are more important than fines, and paid invoices are more important than unpaid ones.
  const importance = ({ isFine, eventStatus }: PaymentReviewRow) =>
    (isFine ? 0 : 2) + (eventStatus === 'paid' ? 1 : 0);
  const mostImportantLast = rows
    .filter(({ eventStatus }) => eventStatus !== 'refunded' && eventStatus !== 'moved')
    .sort((a, b) => importance(a) - importance(b));
  for (const row of mostImportantLast) {
    for (const { userAccountId } of row.invoice.stripeInvoiceItems) {
      tickets.set(userAccountId, { ...row, invoice: invoicePartFor(row.invoice, userAccountId) });
    }
    tickets.set(row.invoice.userAccountId, row);
  }
  return tickets;
}

/**
 * The part of an invoice that is for one person. Parents also pay for their children, and for guests without an
 * account.
 */
export function invoicePartFor(invoice: Invoice, personId: number): Invoice {
  const { stripeInvoiceItems: allItems, userAccountId: payerId } = invoice;
  const isForPerson = ({ userAccountId }: InvoiceItem) =>
    userAccountId > 0 ? userAccountId === personId : payerId === personId;
  const items = allItems.filter(isForPerson);
  if (!items.length || items.length === allItems.length) return invoice;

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
  findMember: FindMember,
): Contact[] {
  const invitedIds = new Set(invited.map(({ userAccountId }) => userAccountId));
  const missingIds = rows
    .filter(({ eventStatus }) => eventStatus === 'paid')
    .flatMap(({ invoice }) => invoice.stripeInvoiceItems.map(({ userAccountId }) => userAccountId))
    .filter((id) => id > 0 && !invitedIds.has(id));
  return [...new Set(missingIds)].flatMap((id) => findMember(id) ?? []);
}
