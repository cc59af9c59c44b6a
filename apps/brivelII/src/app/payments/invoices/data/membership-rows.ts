import { createEmptyAddress } from '@app/contacts/data/with-address';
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
import type { Invoice, InvoiceItem } from '@common/wire/payments/invoices';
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
  /** The total of the invoices, without those that were settled by credits. */
  amountDue: number;
  /** How much of the total has been paid. */
  amountPaid: number;
  /** An invoice that should have been paid already. */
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
  const currentInvoices = invoices.filter(isNotRefunded);
  const [firstInvoice] = firstInstalments(currentInvoices);
  const titles = currentInvoices.flatMap((invoice) => invoice.invoiceProducts[0]?.title ?? []);
  const notes = currentInvoices.flatMap((invoice) => invoice.notes || []);
  const invoiceWithPaymentType = currentInvoices.find((invoice) => invoice.paymentType);
  const chargedInvoices = currentInvoices.filter((invoice) => !isSettledByCredit(invoice));
  const paidInvoices = currentInvoices.filter((invoice) => isPaymentReceived(invoice));
  // Part payments stay with the club, even if the rest was refunded.
  const partPayments = invoices.map(({ partPaid = 0 }) => partPaid);
  const figures: MembershipFigures = {
    status: membershipStatus(currentInvoices),
    productTitle: [...new Set(titles)].join(', '),
    paymentMethod: invoiceWithPaymentType?.paymentType ?? '',
    requestedTimestamp: firstInvoice?.createdTimestamp ?? 0,
    invoiceNotes: notes.join(', '),
    amountDue: sumAmounts([...chargedInvoices.map(chargedAmount), ...partPayments]),
    amountPaid: sumAmounts([...paidInvoices.map(chargedAmount), ...partPayments]),
  };

  const overdue = currentInvoices.find(
    (invoice) => isOwed(invoice) && isPastDue(invoice, now) && !isSettled(invoice),
  );
  if (overdue) {
    figures.overdue = overdue;
  }
  return figures;
}

const isNotRefunded = (invoice: Invoice) => invoice.refundedTimestamp < 1;

function membershipStatus(currentInvoices: readonly Invoice[]): MembershipFigures['status'] {
  if (!currentInvoices.length) return '';
  const isCompletelyPaid = currentInvoices.every((invoice) => isPaid(invoice));
  return isCompletelyPaid ? 'Paid' : 'Assigned';
}

/** Groups invoices by the members that they are for. That may be the payer's child. */
export function invoicesByMember(invoices: readonly Invoice[]): Map<number, Invoice[]> {
  const byMember = new Map<number, Invoice[]>();
  for (const invoice of invoices) {
    for (const memberId of invoicedMemberIds(invoice)) {
      const memberInvoices = byMember.get(memberId);
      if (memberInvoices) {
        memberInvoices.push(invoice);
      } else {
        byMember.set(memberId, [invoice]);
      }
    }
  }
  return byMember;
}

/**
 * The ids of the members that an invoice is for. If it names nobody, it is for the payer. Guests count as the person
 * who brings them.
 */
export function invoicedMemberIds(invoice: Invoice): Set<number> {
  const memberIds = invoice.stripeInvoiceItems.map((item) => itemMemberId(item, invoice));
  return new Set(memberIds.length ? memberIds : [invoice.userAccountId]);
}

/** The id of the member that an item is for. Guests have no id, so their items count as the payer's. */
function itemMemberId(item: InvoiceItem, invoice: Invoice): number {
  return item.userAccountId > 0 ? item.userAccountId : invoice.userAccountId;
}

/**
 * Groups invoices by the members who owe them. An invoice for several people is only listed once, so that nobody is
 * charged twice. It is listed for the payer or, if the payer isn't in the table, for the first person who is.
 */
export function invoicesByDebtor(
  invoices: readonly Invoice[],
  isListed: (userAccountId: number) => boolean,
): Map<number, Invoice[]> {
  const byDebtor = new Map<number, Invoice[]>();
  for (const invoice of invoices) {
    const payerId = invoice.userAccountId;
    const memberIds = [...invoicedMemberIds(invoice)];
    const possibleDebtorIds = memberIds.length > 1 ? [payerId, ...memberIds] : memberIds;
    const debtorId = possibleDebtorIds.find(isListed) ?? payerId;
    const previousInvoices = byDebtor.get(debtorId) ?? [];
    byDebtor.set(debtorId, [...previousInvoices, invoice]);
  }
  return byDebtor;
}

/** Returns an invoice with one member's share of the amounts and products. All shares add up exactly to the total. */
export function memberShareOf(invoice: Invoice, userAccountId: number): Invoice {
  const memberIds = [...invoicedMemberIds(invoice)];
  const isShared = memberIds.length > 1 && memberIds.includes(userAccountId);
  if (!isShared) return invoice;

  const productsFor = (memberId: number) =>
    invoice.stripeInvoiceItems
      .filter((item) => itemMemberId(item, invoice) === memberId)
      .map((item) => item.stripeInvoiceProduct);
  const costs = memberIds.map((memberId) => sumAmounts(productsFor(memberId).map(({ cost }) => cost)));
  const hasCosts = sumAmounts(costs) !== 0;
  const weights = hasCosts ? costs : memberIds.map(() => 1);
  const memberIndex = memberIds.indexOf(userAccountId);
  const shareOfAmount = (amount: number) => proportionalPart(amount, weights, memberIndex);

  const { amount, amountCash = amount, partPaid = 0 } = invoice;
  const memberPriceIds = new Set(productsFor(userAccountId).map((product) => product.stripeInvoiceProductId));
  return {
    ...invoice,
    amount: shareOfAmount(amount),
    amountCash: shareOfAmount(amountCash),
    partPaid: shareOfAmount(partPaid),
    invoiceProducts: invoice.invoiceProducts.filter((product) =>
      memberPriceIds.has(product.stripeInvoiceProductId),
    ),
  };
}

/**
 * Splits an amount in proportion to the weights, and returns the part at this index. The parts are rounded so that they
 * add up exactly to the amount.
 */
function proportionalPart(amount: number, weights: readonly number[], index: number): number {
  const totalWeight = sumAmounts(weights);
  const sumOfFirstParts = (count: number) => {
    const weight = sumAmounts(weights.slice(0, count));
    return Math.round((toMinorUnits(amount) * weight) / totalWeight);
  };
  return fromMinorUnits(sumOfFirstParts(index + 1) - sumOfFirstParts(index));
}

const collator = new Intl.Collator();

export interface RowOptions {
  /** The teams and sections of the season. */
  labels: ReadonlyMap<number, ContactLabel>;
  /** Returns the letter that marks a manager, such as "C" for a coach. */
  managerLetter: (role: string) => string;
  /** Formats a date for the references, such as "Due: 05/03/24". */
  formatDate: (timestamp: number) => string;
  /** Whether an unpaid invoice isn't overdue, because it is paid monthly or was deferred. */
  isSettled?: (invoice: Invoice) => boolean;
}

/** Former members get this number of days, because the club no longer knows when they joined. */
const DAYS_OF_FORMER_MEMBERS = 10_000;

export function membershipRow(
  contact: Contact,
  invoices: Invoice[],
  options: RowOptions,
  now = Date.now(),
): MembershipRow {
  const { formatDate, isSettled } = options;
  const shares = invoices.map((invoice) => memberShareOf(invoice, contact.userAccountId));
  const references = invoices.map((invoice) => referenceWithStatus(invoice, formatDate));
  const isFormerMember = isDeletedMember(contact);
  const age = ageOf(contact.dob);
  return {
    contact,
    invoices,
    ...membershipFigures(shares, now, isSettled),
    ...teamsAndSections(contact, options),
    references: references.join(', '),
    daysSinceActive: isFormerMember ? -1 : Math.round(daysSince(contact.lastActiveTimestamp, now)),
    daysSinceJoined: isFormerMember
      ? DAYS_OF_FORMER_MEMBERS
      : daysSince(contact.address.createdTimestamp, now),
    age: age === 'Unknown' ? 'unknown' : age,
    isAdult: age === 'Unknown' || age > 17,
  };
}

/** Lists the names of a member's teams, and of the sections for which they play. */
function teamsAndSections(
  contact: Contact,
  { labels, managerLetter }: RowOptions,
): Pick<MembershipRow, 'teams' | 'sections'> {
  const teamNames: string[] = [];
  const sectionNames = new Set<string>();
  for (const assignment of contact.addressLabels.filter(isLive)) {
    const team = labels.get(assignment.contactLabelId);
    if (!team) continue;

    const { isManager, name: roleName } = assignment.clubRole;
    teamNames.push(isManager ? `${team.name} (${managerLetter(roleName)})` : team.name);
    const section = sectionName(team, labels);
    if (section && !isManager && !isGuardian(assignment)) {
      sectionNames.add(section);
    }
  }
  return { teams: teamNames.join(', '), sections: [...sectionNames].join(', ') };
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
  address: { ...createEmptyAddress(-1), deleted: Date.now() },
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

/**
 * The rows for the invoices of former members. `createName` gets their id, and a number for people whose name the club
 * no longer has.
 */
export function formerMemberRows(
  memberInvoices: ReadonlyMap<number, Invoice[]>,
  isMember: (userAccountId: number) => boolean,
  createName: (userAccountId: number, memberNumber: number) => Pick<Contact, 'firstName' | 'lastName'>,
  options: RowOptions,
): MembershipRow[] {
  const formerMemberIds = [...memberInvoices.keys()].filter((userAccountId) => !isMember(userAccountId));
  return formerMemberIds.map((userAccountId, index) => {
    const formerMember = createFormerMember(userAccountId, createName(userAccountId, index + 1));
    return membershipRow(formerMember, memberInvoices.get(userAccountId) ?? [], options);
  });
}

/** The name of the section to which a team belongs, or an empty text. */
function sectionName(team: ContactLabel, labels: ReadonlyMap<number, ContactLabel>): string {
  if (team.parentContactLabelId < 1) return '';
  const section = labels.get(team.parentSectionContactLabelId) ?? labels.get(team.parentContactLabelId);
  return section?.name ?? '';
}

/** The reference of an invoice with its status, such as "M1 (PAID)" or "M1 (Due: 05/03/24)". */
function referenceWithStatus(invoice: Invoice, formatDate: RowOptions['formatDate']): string {
  const { reference, paymentDueTimestamp, paidTimestamp } = invoice;
  if (paidTimestamp > 1) return `${reference} (PAID)`;

  const hasDueDate = paymentDueTimestamp > 1;
  if (!hasDueDate && paidTimestamp === -1) return reference;
  if (hasBankPayment(invoice)) return `${reference} (PENDING)`;
  return `${reference} (Due: ${formatDate(paymentDueTimestamp)})`;
}

const isGuardian = ({ clubRole }: AddressLabel) => clubRole.name === 'Guardian';

/** The members that the table shows. */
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
export function isShownInTable(
  contact: Contact,
  scope: MemberScope,
  club: Pick<ClubRecord, 'registrationSettings'>,
): boolean {
  if (isDeletedMember(contact) || isWaiting(contact)) return false;

  const hasInactiveMembers = !!club.registrationSettings?.newMembersInactive;
  if (hasInactiveMembers && contact.address.inactive !== -1) return false;

  const { sectionIds, excludedIds, labels } = scope;
  const assignments = contact.addressLabels.filter(
    (assignment) => isLive(assignment) && labels.has(assignment.contactLabelId),
  );
  if (!assignments.length) return isTeamlessMemberInScope(contact, scope);

  const isInSections = (assignment: AddressLabel, ids: ReadonlySet<number>) => {
    const teamId = assignment.contactLabelId;
    const sectionId = labels.get(teamId)?.parentSectionContactLabelId ?? 0;
    return ids.has(sectionId) || ids.has(teamId);
  };
  const playedTeams = assignments.filter((assignment) => assignment.clubRole.isPlayer);
  if (playedTeams.some((assignment) => isInSections(assignment, excludedIds))) return false;

  // If the user excludes certain sections, only the players of these sections are left out.
  const playsElsewhere =
    !excludedIds.size && playedTeams.some((assignment) => !isInSections(assignment, sectionIds));
  return assignments.some((assignment) => {
    const { isManager, isPlayer } = assignment.clubRole;
    if (isGuardian(assignment) && !scope.includeGuardians) return false;
    if (isManager && scope.excludeManagers) return false;
    if (!sectionIds.size) return true;
    return isInSections(assignment, sectionIds) && (isPlayer || !playsElsewhere);
  });
}

/** Whether the table shows a member without a team. Parents may have none after their child has left it. */
function isTeamlessMemberInScope(contact: Contact, scope: MemberScope): boolean {
  const isParent = dependantIdsOf(contact, contact.addressBookId).length > 0;
  return !!scope.includeTeamless && (!isParent || !!scope.includeGuardians);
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

/** For each column, a function that returns the value by which a row is sorted. */
const sortValues: Record<MembershipSortKey, (row: MembershipRow) => string | number> = {
  fullName: ({ contact }) => `${contact.lastName} ${contact.firstName}`,
  productTitle: ({ productTitle }) => productTitle,
  joined: ({ daysSinceJoined }) => daysSinceJoined,
  active: ({ daysSinceActive }) => daysSinceActive,
  dob: ({ contact, age }) => (age === 'unknown' ? 0 : sortableDate(contact.dob)),
  overdueDate: ({ overdue }) => overdue?.paymentDueTimestamp ?? -1,
};

/** Sorts the rows. Rows with an empty text come last, followed by former members. */
export function sortedRows(
  rows: readonly MembershipRow[],
  key: MembershipSortKey,
  direction: 1 | -1,
): MembershipRow[] {
  const sortValueOf = sortValues[key];
  const sortableRows = rows.map((row) => ({
    row,
    value: sortValueOf(row),
    isFormerMember: isDeletedMember(row.contact),
  }));
  sortableRows.sort((a, b) => {
    if (a.isFormerMember !== b.isFormerMember) return a.isFormerMember ? 1 : -1;
    if (typeof a.value === 'number') return direction * (a.value - Number(b.value));

    const isOneEmpty = !a.value !== !b.value;
    if (isOneEmpty) return a.value ? -1 : 1;
    return direction * collator.compare(a.value, String(b.value));
  });
  return sortableRows.map(({ row }) => row);
}

/** Turns a date such as "31/12/2009" into a number that can be sorted. */
function sortableDate(date: string | null | undefined): number {
  const [day = 0, month = 0, year = 0] = (date ?? '').split('/').map(Number);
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
  const allocatedRows = rows.filter(({ invoices }) => invoices.some(isNotRefunded));
  const hasPaidSomething = ({ invoices, amountPaid }: MembershipRow) =>
    amountPaid > 0 || invoices.some((invoice) => isPaid(invoice));
  const payingRows = allocatedRows.filter(hasPaidSomething);
  const notPayingRows = allocatedRows.filter((row) => !hasPaidSomething(row));
  const paidInvoices = payingRows.flatMap(({ invoices }) => invoices.filter((invoice) => isPaid(invoice)));
  return {
    allocatedCount: allocatedRows.length,
    payingCount: payingRows.length,
    notPayingCount: notPayingRows.length,
    paymentsCount: paidInvoices.length,
    moneyInvoicedNotPaid: sumAmounts(notPayingRows.map(({ amountDue }) => amountDue)),
    moneyReceived: sumAmounts(payingRows.map(({ amountPaid }) => amountPaid)),
    moneyDue: sumAmounts(payingRows.flatMap(({ amountDue, amountPaid }) => [amountDue, -amountPaid])),
  };
}

/** The names of the products in the table, for its filter. */
export function productTitles(rows: readonly MembershipRow[]): string[] {
  const titles = new Set(rows.flatMap(productTitlesOf));
  return [...titles].sort(collator.compare);
}

/** Filters the rows by product. With `withoutProducts`, it returns only the members without a product. */
export function filterByProducts(
  rows: readonly MembershipRow[],
  titles: readonly string[],
  withoutProducts: boolean,
): MembershipRow[] {
  if (withoutProducts) return rows.filter(({ invoices }) => !invoices.length);
  if (!titles.length) return [...rows];
  return rows.filter((row) => productTitlesOf(row).some((title) => titles.includes(title)));
}

/** The names of a member's products. Something that is paid in instalments counts once. */
function productTitlesOf({ invoices, contact }: MembershipRow): string[] {
  return firstInstalments(invoices).flatMap((invoice) => {
    const memberShare = memberShareOf(invoice, contact.userAccountId);
    return memberShare.invoiceProducts[0]?.title ?? [];
  });
}
