import { noAddress } from '@app/contacts/data/with-address';
import {
  chargedAmount,
  firstInstalments,
  hasBankPayment,
  isOwed,
  isPaid,
  isPastDue,
  isPaymentReceived,
  isSettledByCredit,
} from '@common/invoices';
import { ageOf, dependantIdsOf, isDeletedMember, isLive, isWaiting } from '@common/members';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { daysSince } from './centre-member';

/** The status of a member's membership in a season. */
export interface MembershipFigures {
  /** Empty if the member has no membership yet. */
  status: 'Paid' | 'Assigned' | '';
  productTitle: string;
  /** How the membership was paid, or will be. */
  paymentMethod: NonNullable<Invoice['paymentType']> | '';
  /** When the invoice was created, or 0 if there is none. */
  requestedTimestamp: number;
  invoiceNotes: string;
  /** The total of the invoices, without what was settled by credits, and how much of it has been paid. */
  amountDue: number;
  amountPaid: number;
  overdue?: Invoice;
}

/** A row in the table of memberships. */
export interface MembershipRow extends MembershipFigures {
  contact: Contact;
  invoices: Invoice[];
  /** For example "Under 12 Otters, Men’s 1sts (M)". The letter in brackets marks managers. */
  teams: string;
  sections: string;
  references: string;
  /** The days since the member last opened the app, or -1 for former members. */
  daysSinceActive: number;
  daysSinceJoined: number;
  age: number | 'unknown';
  isAdult: boolean;
}

export function membershipFigures(
  invoices: readonly Invoice[],
  now = Date.now(),
  isSettled: RowOptions['isSettled'] = () => false,
): MembershipFigures {
  const live = invoices.filter(({ refundedTimestamp }) => refundedTimestamp < 1);
  const [first] = firstInstalments(live);
  const paid = live.filter(isPaid);
  // Part payments stay with the club, even if the rest was refunded.
  const parts = invoices.map(({ partPaid = 0 }) => partPaid);
  const taken = live.find(({ paymentType }) => paymentType);
  const overdue = live.find((invoice) => isOwed(invoice) && isPastDue(invoice, now) && !isSettled(invoice));
  return {
    status: !first ? '' : paid.length === live.length ? 'Paid' : 'Assigned',
    productTitle: [...new Set(live.flatMap(({ invoiceProducts: [line] }) => line?.title ?? []))].join(', '),
    paymentMethod: taken?.paymentType ?? '',
    requestedTimestamp: first?.createdTimestamp ?? 0,
    invoiceNotes: live.flatMap(({ notes }) => notes || []).join(', '),
    amountDue: sumAmounts([
      ...live.filter((invoice) => !isSettledByCredit(invoice)).map(chargedAmount),
      ...parts,
    ]),
    amountPaid: sumAmounts([...live.filter(isPaymentReceived).map(chargedAmount), ...parts]),
    ...(overdue && { overdue }),
  };
}

/** Groups invoices by the members that they are for. That may be the payer's child. */
export function invoicesByMember(invoices: readonly Invoice[]): Map<number, Invoice[]> {
  const byMember = new Map<number, Invoice[]>();
  for (const invoice of invoices) {
    for (const id of invoicedMemberIds(invoice)) {
      const known = byMember.get(id);
      if (known) {
        known.push(invoice);
      } else {
        byMember.set(id, [invoice]);
      }
    }
  }
  return byMember;
}

/**
 * The ids of the members that an invoice is for. If it names nobody, it is for the payer. Guests count as the person
 * who brings them.
 */
export function invoicedMemberIds({ stripeInvoiceItems, userAccountId: payer }: Invoice): Set<number> {
  const named = stripeInvoiceItems.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payer));
  return new Set(named.length ? named : [payer]);
}

/**
 * Groups invoices by the members who owe them. An invoice for several people is only listed once, so that nobody is
 * charged twice: for the payer or, if they aren't in the table, for the first person who is.
 */
export function invoicesByDebtor(
  invoices: readonly Invoice[],
  isListed: (userAccountId: number) => boolean,
): Map<number, Invoice[]> {
  const byMember = new Map<number, Invoice[]>();
  for (const invoice of invoices) {
    const people = [...invoicedMemberIds(invoice)];
    const debtors = people.length > 1 ? [invoice.userAccountId, ...people] : people;
    const id = debtors.find(isListed) ?? invoice.userAccountId;
    byMember.set(id, [...(byMember.get(id) ?? []), invoice]);
  }
  return byMember;
}

/** Returns an invoice with one member's share of the amounts and products. All shares add up exactly to the total. */
export function memberShareOf(invoice: Invoice, userAccountId: number): Invoice {
  const people = [...invoicedMemberIds(invoice)];
  if (people.length < 2 || !people.includes(userAccountId)) return invoice;

  const boughtFor = (id: number) =>
    invoice.stripeInvoiceItems
      .filter((item) => (item.userAccountId > 0 ? item.userAccountId : invoice.userAccountId) === id)
      .map(({ stripeInvoiceProduct }) => stripeInvoiceProduct);
  const costs = people.map((id) => sumAmounts(boughtFor(id).map(({ cost }) => cost)));
  const all = sumAmounts(costs);
  const at = people.indexOf(userAccountId);
  const upTo = (amount: number, count: number) =>
    Math.round(
      (toMinorUnits(amount) * (all ? sumAmounts(costs.slice(0, count)) : count)) / (all || people.length),
    );
  const part = (amount: number) => fromMinorUnits(upTo(amount, at + 1) - upTo(amount, at));
  const own = new Set(boughtFor(userAccountId).map(({ stripeInvoiceProductId }) => stripeInvoiceProductId));
  const invoiceProducts = invoice.invoiceProducts.filter((one) => own.has(one.stripeInvoiceProductId));
  const { amount, amountCash = amount, partPaid = 0 } = invoice;
  const parts = { amount: part(amount), amountCash: part(amountCash), partPaid: part(partPaid) };
  return { ...invoice, ...parts, invoiceProducts };
}

const collator = new Intl.Collator();

export interface RowOptions {
  /** The teams and sections of the season. */
  labels: ReadonlyMap<number, ContactLabel>;
  /** Formats a date for the references, such as "Due: 05/03/24". */
  formatDate: (time: number) => string;
  /** Whether an unpaid invoice isn't overdue, because it is paid monthly or was deferred. */
  isSettled?: (invoice: Invoice) => boolean;
}

export function membershipRow(
  contact: Contact,
  invoices: Invoice[],
  { labels, formatDate, isSettled }: RowOptions,
  now = Date.now(),
): MembershipRow {
  const places = contact.addressLabels.filter(isLive).flatMap((place) => {
    const label = labels.get(place.contactLabelId);
    return label ? [{ place, label }] : [];
  });
  const sections = places
    .filter(({ place }) => !isGuardian(place) && !place.clubRole.isManager)
    .flatMap(({ label }) => sectionName(label, labels) || []);
  const age = ageOf(contact.dob);
  const hasLeft = isDeletedMember(contact);
  return {
    contact,
    invoices,
    ...membershipFigures(
      invoices.map((invoice) => memberShareOf(invoice, contact.userAccountId)),
      now,
      isSettled,
    ),
    teams: places
      .map(({ place, label }) =>
        place.clubRole.isManager ? `${label.name} (${place.clubRole.name.charAt(0)})` : label.name,
      )
      .join(', '),
    sections: [...new Set(sections)].join(', '),
    references: invoices.map((invoice) => referenceWithStatus(invoice, formatDate)).join(', '),
    daysSinceActive: hasLeft ? -1 : Math.round(daysSince(contact.lastActiveTimestamp, now)),
    daysSinceJoined: hasLeft ? 10_000 : daysSince(contact.address.createdTimestamp, now),
    age: age === 'Unknown' ? 'unknown' : age,
    isAdult: age === 'Unknown' || age > 17,
  };
}

/** A placeholder for a former member. Only their id is still known. */
export const createFormerMember = (
  userAccountId: number,
  name: Pick<Contact, 'firstName' | 'lastName'>,
): Contact => ({
  userAccountId,
  ...name,
  deleted: Date.now(),
  addressBookId: -1,
  address: { ...noAddress(-1), deleted: Date.now() },
  addressLabels: [],
  dependants: {},
  guardians: {},
  voucherAdministrator: false,
  mobiles: [],
  email: '',
  dob: '',
  gender: '',
  occupation: '',
  portraitSource: '',
  hasProfileImage: false,
  lastActiveTimestamp: -1,
  registered: -1,
  lastEditedTimestamp: -1,
});

/** The rows for the invoices of former members. The club no longer has their names, so they are numbered. */
export function formerMemberRows(
  byMember: ReadonlyMap<number, Invoice[]>,
  isMember: (userAccountId: number) => boolean,
  nameOf: (number: number) => Pick<Contact, 'firstName' | 'lastName'>,
  tools: RowOptions,
): MembershipRow[] {
  const gone = [...byMember].filter(([userAccountId]) => !isMember(userAccountId));
  return gone.map(([userAccountId, invoices], at) => {
    return membershipRow(createFormerMember(userAccountId, nameOf(at + 1)), invoices, tools);
  });
}

function sectionName(label: ContactLabel, labels: ReadonlyMap<number, ContactLabel>): string {
  if (label.parentContactLabelId < 1) return '';
  const section = labels.get(label.parentSectionContactLabelId) ?? labels.get(label.parentContactLabelId);
  return section?.name ?? '';
}

function referenceWithStatus(invoice: Invoice, day: RowOptions['formatDate']): string {
  const { reference: text, paymentDueTimestamp: due, paidTimestamp: paid } = invoice;
  if (due <= 1 && paid === -1) return text;
  const state = paid > 1 ? 'PAID' : hasBankPayment(invoice) ? 'PENDING' : `Due: ${day(due)}`;
  return `${text} (${state})`;
}

const isGuardian = ({ clubRole }: AddressLabel) => clubRole.name === 'Guardian';

export interface MemberScope {
  /** The ids of the selected sections, including their teams. An empty set stands for the whole club. */
  sectionIds: ReadonlySet<number>;
  excludedIds: ReadonlySet<number>;
  labels: ReadonlyMap<number, ContactLabel>;
  excludeManagers?: boolean;
  /** Includes parents who are in a team only because of their child. */
  includeGuardians?: boolean;
  /** Includes members without a team, because they can also get a membership. */
  includeTeamless?: boolean;
}

/** Whether the table shows a member. By default, it shows the members of the selected sections without guardians. */
export function isInScope(
  contact: Contact,
  { sectionIds, excludedIds, labels, excludeManagers, includeGuardians, includeTeamless }: MemberScope,
  { registrationSettings }: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  const { address } = contact;
  if (isDeletedMember(contact) || isWaiting(contact)) return false;
  if (registrationSettings?.newMembersInactive && address.inactive !== -1) return false;

  const places = contact.addressLabels.filter((place) => isLive(place) && labels.has(place.contactLabelId));
  if (!places.length) {
    // Parents may also have no team, for example after their child has left it.
    const isParent = dependantIdsOf(contact, contact.addressBookId).length > 0;
    return !!includeTeamless && (!isParent || !!includeGuardians);
  }

  const sectionOf = (place: AddressLabel) =>
    labels.get(place.contactLabelId)?.parentSectionContactLabelId ?? 0;
  const isIn = (place: AddressLabel, ids: ReadonlySet<number>) =>
    ids.has(sectionOf(place)) || ids.has(place.contactLabelId);
  if (excludedIds.size && places.some((place) => place.clubRole.isPlayer && isIn(place, excludedIds))) {
    return false;
  }

  // If the user excludes certain sections, only the players of those are left out.
  const playsElsewhere =
    !excludedIds.size && places.some((place) => place.clubRole.isPlayer && !isIn(place, sectionIds));
  return places.some((place) => {
    if (isGuardian(place) && !includeGuardians) return false;
    if (excludeManagers && place.clubRole.isManager) return false;
    if (!sectionIds.size) return true;
    return isIn(place, sectionIds) && (place.clubRole.isPlayer || !playsElsewhere);
  });
}

export const statusFilters = ['all', 'notAssigned', 'assigned', 'notPaid', 'paid', 'overdue'] as const;
export type StatusFilter = (typeof statusFilters)[number];

export const matchesStatusFilter: Record<StatusFilter, (row: MembershipRow) => boolean> = {
  all: () => true,
  notAssigned: ({ status }) => !status,
  assigned: ({ status }) => !!status,
  notPaid: ({ status }) => status === 'Assigned',
  paid: ({ status }) => status === 'Paid',
  overdue: ({ overdue }) => !!overdue,
};

export type MembershipSortKey = 'fullName' | 'joined' | 'dob' | 'active' | 'productTitle' | 'overdueDate';

const sortName = ({ contact: { lastName, firstName } }: MembershipRow) => `${lastName} ${firstName}`;

/** Sorts the rows. Rows without a value come last, followed by former members. */
export function sortedRows(
  rows: readonly MembershipRow[],
  key: MembershipSortKey,
  direction: 1 | -1,
): MembershipRow[] {
  const value: Record<MembershipSortKey, (row: MembershipRow) => string | number> = {
    fullName: sortName,
    productTitle: ({ productTitle }) => productTitle,
    joined: ({ daysSinceJoined }) => daysSinceJoined,
    active: ({ daysSinceActive }) => daysSinceActive,
    dob: ({ contact: { dob }, age }) => (age === 'unknown' ? 0 : sortableDate(dob)),
    overdueDate: ({ overdue }) => overdue?.paymentDueTimestamp ?? -1,
  };
  const of = value[key];
  const keyed = rows.map((row) => ({ row, value: of(row), hasLeft: isDeletedMember(row.contact) }));
  return keyed
    .sort((a, b) => {
      if (a.hasLeft !== b.hasLeft) return a.hasLeft ? 1 : -1;
      if (typeof a.value === 'number') return direction * (a.value - Number(b.value));
      if (!a.value !== !b.value) return a.value ? -1 : 1;
      return direction * collator.compare(a.value, String(b.value));
    })
    .map(({ row }) => row);
}

/** Turns a date such as "31/12/2009" into a number that can be sorted. */
function sortableDate(dob: string | null | undefined): number {
  const [day = 0, month = 0, year = 0] = (dob ?? '').split('/').map(Number);
  return year * 10_000 + month * 100 + day;
}

export interface MembershipSummary {
  allocatedCount: number;
  payingCount: number;
  notPayingCount: number;
  paymentsCount: number;
  /** The total for members who haven't paid anything yet. */
  moneyInvoicedNotPaid: number;
  moneyReceived: number;
  /** The amount that is still due from members who have paid a part. */
  moneyDue: number;
}

export function membershipSummary(rows: readonly MembershipRow[]): MembershipSummary {
  const allocated = rows.filter(({ invoices }) =>
    invoices.some(({ refundedTimestamp }) => refundedTimestamp < 1),
  );
  const hasBegun = ({ invoices, amountPaid }: MembershipRow) => amountPaid > 0 || invoices.some(isPaid);
  const paying = allocated.filter(hasBegun);
  const others = allocated.filter((row) => !hasBegun(row));
  return {
    allocatedCount: allocated.length,
    payingCount: paying.length,
    notPayingCount: others.length,
    paymentsCount: paying.reduce((count, { invoices }) => count + invoices.filter(isPaid).length, 0),
    moneyInvoicedNotPaid: sumAmounts(others.map(({ amountDue }) => amountDue)),
    moneyReceived: sumAmounts(paying.map(({ amountPaid }) => amountPaid)),
    moneyDue: sumAmounts(paying.flatMap(({ amountDue, amountPaid }) => [amountDue, -amountPaid])),
  };
}

/** The names of the products in the table, for its filter. */
export function productTitles(rows: readonly MembershipRow[]): string[] {
  return [...new Set(rows.flatMap(productTitlesOf))].sort(collator.compare);
}

/** Filters the rows by product. With `noProducts`, it returns the members without one. */
export function filterByProducts(
  rows: readonly MembershipRow[],
  titles: readonly string[],
  noProducts: boolean,
): MembershipRow[] {
  if (noProducts) return rows.filter(({ invoices }) => !invoices.length);
  return titles.length
    ? rows.filter((row) => productTitlesOf(row).some((title) => titles.includes(title)))
    : [...rows];
}

const productTitlesOf = ({ invoices, contact }: MembershipRow) =>
  firstInstalments(invoices).flatMap(
    (invoice) => memberShareOf(invoice, contact.userAccountId).invoiceProducts[0]?.title ?? [],
  );
