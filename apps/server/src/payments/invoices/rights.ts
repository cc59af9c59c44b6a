import { guardianIdsOf, treasurerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import { type Described, isSamePerson } from '@common/same-person';
import type { Invoice } from '@common/wire/payments/invoices';
import { MemberView, withTeamsBelow } from '../../contacts/records';
import { directoryOf } from '../../contacts/state';
import { eventsOf, type StoredEvent } from '../../events/state';
import { EventView } from '../../events/view';
import { refuseUnless, type Session } from '../../handlers';
import type { Account, Member } from '../../world';
import { ledgerOf, productTypeOf, type StoredInvoice } from './ledger';

type InvoiceTest = (invoice: StoredInvoice) => boolean;

/** Stores a result for the rest of the request, because the same rights are checked for thousands of invoices. */
function cachePerRequest<Result extends object>(
  calculate: (session: Session) => Result,
): (session: Session) => Result {
  const results = new WeakMap<Session, Result>();
  return (session) => {
    const result = results.get(session) ?? calculate(session);
    results.set(session, result);
    return result;
  };
}

/**
 * Whether the signed-in person may ask a member to pay. Treasurers may ask everybody, and managers may ask the members
 * of their teams.
 */
export function canRequestPayment(session: Session, userAccountId: number): boolean {
  if (session.canManagePayments) return true;

  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => canCollectForTeam(session, teamId));
}

/**
 * Whether the signed-in person may collect money from a member. Managers may collect it from the members of their
 * teams, but not from the players’ guardians.
 */
function canCollectFrom(session: Session, userAccountId: number): boolean {
  if (session.canManagePayments) return true;

  const member = session.world.membership(session.club, userAccountId);
  const ownRoles = (member?.roles ?? []).filter(({ name }) => name !== 'Guardian');
  return ownRoles.some(({ teamId }) => canCollectForTeam(session, teamId));
}

/**
 * Whether the signed-in person may ask the payer for money for these buyers. This needs the right to collect money from
 * all buyers, and from the payer, too, unless the payer is their guardian.
 */
export function canRequestPaymentFor(
  session: Session,
  payerId: number,
  buyerIds: readonly number[],
): boolean {
  return buyerIds.every((buyerId) => {
    const isFamily = isSelfOrGuardian(session, payerId, buyerId);
    return canCollectFrom(session, buyerId) && (isFamily || canCollectFrom(session, payerId));
  });
}

function isSelfOrGuardian({ world, club }: Session, payerId: number, userAccountId: number): boolean {
  const guardianIds = world.membership(club, userAccountId)?.guardianIds ?? [];
  return userAccountId === payerId || guardianIds.includes(payerId);
}

/**
 * Whether a manager may charge these buyers for an event. All buyers must be invited, and the payer must be the buyer
 * or the buyer’s guardian.
 */
export function canChargeAtEvent(
  event: StoredEvent,
  payerId: number,
  buyerIds: readonly number[],
  session: Session,
): boolean {
  const view = new EventView(session);
  if (!canCollectAtEvent(view, event, session)) return false;

  const invitees = view.calendar.inviteesOf(event);
  return buyerIds.every((buyerId) => invitees.has(buyerId) && isSelfOrGuardian(session, payerId, buyerId));
}

/**
 * Whether the signed-in person may collect the money for an invoice. This is allowed to managers of the invoice’s
 * event, and to people who may collect money from all buyers.
 */
export function canCollectInvoice(session: Session, invoice: StoredInvoice): boolean {
  return (
    canCollectFromAllBuyers(session, invoice) || canCollectAtEventWithId(session, invoice.eventFixtureId)
  );
}

/**
 * Whether an invoice is for the family of a manager who may not change it. Otherwise, coaches could delete their own
 * membership fee. They may change what they have charged themselves, such as a match fee for the whole team.
 */
export function isLeftToTreasurer(session: Session, invoice: StoredInvoice): boolean {
  const isOwnCharge =
    invoice.creatorId === session.userId && productTypeOf(invoice) !== ProductType.Membership;
  return !session.canManagePayments && isForFamily(invoice, session) && !isOwnCharge;
}

export const OWN_DEBT_MESSAGE = 'Only a treasurer can change what you or your family have to pay';

/** Whether the signed-in person may collect money from everybody for whom an invoice is. */
export function canCollectFromAllBuyers(session: Session, invoice: StoredInvoice): boolean {
  return buyerIdsOf(invoice).every((id) => canCollectFrom(session, id));
}

/** The ids of the members for whom an invoice is. Guests have no id, so the payer’s id is used for them. */
function buyerIdsOf({ userAccountId: payerId, stripeInvoiceItems }: StoredInvoice): number[] {
  if (!stripeInvoiceItems.length) return [payerId];

  return stripeInvoiceItems.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payerId));
}

/** Stores for one request at which events the signed-in person may collect money, by event id. */
const checkedEventsOf = cachePerRequest(() => new Map<number, boolean>());

function canCollectAtEventWithId(session: Session, eventFixtureId: number): boolean {
  const event = eventsOf(session.world)(session.club).get(eventFixtureId);
  if (!event) return false;

  const checkedEvents = checkedEventsOf(session);
  const canCollect =
    checkedEvents.get(eventFixtureId) ?? canCollectAtEvent(new EventView(session), event, session);
  checkedEvents.set(eventFixtureId, canCollect);
  return canCollect;
}

/** Whether the signed-in person may collect money at an event. Treasurers and the event’s managers may. */
export function canCollectAtEvent(view: EventView, event: StoredEvent, session: Session): boolean {
  if (session.canManagePayments) return true;

  const isExcludedFromMoney = session.member.noPayments;
  const canCollect =
    !isExcludedFromMoney || event.contactLabelIds.some((id) => canCollectForTeam(session, id));
  return canCollect && view.canManage(event);
}

/** Whether the signed-in person may collect money from a team. Treasurers and the team’s managers may. */
export function canCollectForTeam(session: Session, teamId: number): boolean {
  if (session.canManagePayments) return true;

  const canManageTeam = session.canManageTeam(teamId);
  const isExcludedFromMoney = session.member.noPayments;
  if (isExcludedFromMoney) {
    // The club can exclude administrators from its payments. Then they only collect money for teams that they manage
    // themselves.
    const isTeamsOwnManager = session.world.isManagerOfTeam(session.member, teamId);
    return canManageTeam && isTeamsOwnManager;
  }
  return canManageTeam || teamsAsTreasurer(session).has(teamId);
}

const ownChildrenWhoLeft = cachePerRequest(
  (session) => new Set(findChildrenWhoLeft([session.userId], session)),
);

/**
 * Whether somebody belongs to the signed-in person’s family. This includes children who have left the club, because
 * their invoices may still be due.
 */
export function isInOwnFamily(session: Session, userAccountId: number): boolean {
  return session.canActFor(userAccountId) || ownChildrenWhoLeft(session).has(userAccountId);
}

/** Finds children who have left the club, by the ids of their guardians. The children’s invoices may still be due. */
export function findChildrenWhoLeft(guardianIds: readonly number[], session: Session): number[] {
  const { world, club, clubRecord } = session;
  const formerMembers = [...(directoryOf(world).formerMembers.get(club)?.values() ?? [])];
  const childrenWhoLeft = formerMembers.filter((formerMember) => {
    const formerGuardianIds = guardianIdsOf(formerMember, clubRecord.addressBookId);
    const isChild = formerGuardianIds.some((id) => guardianIds.includes(id));
    return isChild && !world.membership(club, formerMember.userAccountId);
  });
  if (!childrenWhoLeft.length) return [];

  // Leave out children who were in the club twice, and are still members with their other record.
  const currentAccounts = accountsOf(world.members(club), session);
  const isMemberWithOtherRecord = (child: Described) =>
    currentAccounts.some((account) => isSamePerson(account, child));
  return childrenWhoLeft
    .filter((child) => !isMemberWithOtherRecord(child))
    .map(({ userAccountId }) => userAccountId);
}

const accountsOf = (members: readonly Member[], { world }: Session): Account[] =>
  members.flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? []);

/**
 * Whether the signed-in person may see what a member has to pay. This is allowed to the member’s family, and to people
 * who may ask the member to pay.
 */
export const canSeePayments = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || canRequestPayment(session, userAccountId);

/** The ids of all teams and groups in the sections of which the signed-in person is the treasurer. */
const teamsAsTreasurer = cachePerRequest((session): ReadonlySet<number> => {
  const { addressLabels } = new MemberView(session).ownContact;
  const sectionIds = treasurerLabelIds(addressLabels, new EventView(session).labels);
  return new Set(sectionIds.size ? withTeamsBelow(session, [...sectionIds]) : []);
});

/**
 * The members of all sections of which the signed-in person is the treasurer. Guardians are left out, because they are
 * only on a team for their children.
 */
const membersAsTreasurer = cachePerRequest((session): ReadonlySet<number> => {
  const teams = teamsAsTreasurer(session);
  if (!teams.size) return new Set();

  const members = session.world
    .members(session.club)
    .filter(({ roles }) => roles.some(({ teamId, name }) => teams.has(teamId) && name !== 'Guardian'));
  return new Set(members.map(({ userAccountId }) => userAccountId));
});

/**
 * Returns a function that selects the invoices that a treasurer sees in reports. The treasurer of a section only sees
 * the invoices of the section’s members.
 */
export function createTreasurerFilter(session: Session): InvoiceTest {
  if (session.canManagePayments) return () => true;

  const isExcludedFromMoney = session.member.noPayments;
  const memberIds = isExcludedFromMoney ? new Set<number>() : membersAsTreasurer(session);
  refuseUnless(memberIds.size, 'Only treasurers can do this');
  return (invoice) => buyerIdsOf(invoice).some((id) => memberIds.has(id));
}

/**
 * Returns a function that selects the invoices of the signed-in person’s family, and of members from whom the signed-in
 * person may collect money.
 */
export function createOwnMembersFilter(session: Session): InvoiceTest {
  if (session.canManagePayments) return () => true;

  const rightsByMember = new Map<number, boolean>();
  const canSeeMember = (id: number) => {
    const canSee = rightsByMember.get(id) ?? (isInOwnFamily(session, id) || canCollectFrom(session, id));
    rightsByMember.set(id, canSee);
    return canSee;
  };
  return (invoice) => isInOwnFamily(session, invoice.userAccountId) || buyerIdsOf(invoice).some(canSeeMember);
}

/**
 * Returns a function that selects all invoices that the signed-in person may see: those of their family, of members
 * from whom they collect money, and for events that they manage.
 */
export function createVisibilityFilter(session: Session): InvoiceTest {
  const isForOwnMembers = createOwnMembersFilter(session);
  return (invoice) =>
    isForOwnMembers(invoice) ||
    isForFamily(invoice, session) ||
    canCollectAtEventWithId(session, invoice.eventFixtureId);
}

/**
 * Returns a function that prepares stored invoices for the app. It leaves out invoices that the signed-in person may
 * not see, and fields that only the server needs.
 */
export function visibleInvoicesFor(session: Session): (invoices: readonly StoredInvoice[]) => Invoice[] {
  const isVisible = createVisibilityFilter(session);
  return (invoices) => invoices.filter(isVisible).map((invoice) => withoutServerFields(invoice, session));
}

/**
 * Whether the signed-in person may read the notes on an invoice. For a membership, these often say why a member pays
 * less, such as “has lost her job”. So the managers of the member’s teams see the amount, but not the notes.
 */
function canReadNotes(invoice: StoredInvoice, session: Session): boolean {
  const isForMembership = (invoice.creditedTypeId ?? productTypeOf(invoice)) === ProductType.Membership;
  if (!isForMembership || session.canManagePayments || isForFamily(invoice, session)) return true;

  return buyerIdsOf(invoice).some((id) => membersAsTreasurer(session).has(id));
}

function withoutServerFields(storedInvoice: StoredInvoice, session: Session): Invoice {
  const { world, club } = session;
  const {
    unseen,
    paidFrom,
    partPayments,
    usedCredits,
    undoneAmount,
    directDebitStartedAt,
    awaitsMonthlyPayment,
    originalAmounts,
    joinedTeams,
    ...invoice
  } = storedInvoice;
  // These variables only exist to leave out the fields. `void` stops the linter from reporting them as unused.
  void [
    unseen,
    partPayments,
    usedCredits,
    undoneAmount,
    directDebitStartedAt,
    awaitsMonthlyPayment,
    originalAmounts,
    joinedTeams,
  ];

  const visibleInvoice: Invoice = invoice;
  if (!canReadNotes(storedInvoice, session)) {
    visibleInvoice.notes = '';
    // If the answer to a request gets lost, the manager’s app finds the new invoice by what it has written in the items.
    const isOwnRequest = invoice.creatorId === session.userId;
    if (!isOwnRequest) {
      visibleInvoice.stripeInvoiceItems = invoice.stripeInvoiceItems.map((item) => ({ ...item, notes: '' }));
    }
  }
  const movedFromId = paidFrom?.invoice?.stripeInvoiceId;
  if (movedFromId) {
    visibleInvoice.movedFromId = movedFromId;
  }
  const partPaid = ledgerOf(world)(club).sumOfPartPayments(storedInvoice);
  if (partPaid) {
    visibleInvoice.partPaid = partPaid;
  }
  return visibleInvoice;
}

/** Like `visibleInvoicesFor`, for one invoice. Refuses the request if the signed-in person may not see the invoice. */
export function visibleInvoice(session: Session, storedInvoice: StoredInvoice): Invoice {
  const [invoice] = visibleInvoicesFor(session)([storedInvoice]);
  refuseUnless(invoice, 'We can’t find this invoice');
  return invoice;
}

/**
 * Whether the signed-in person may see an invoice. To check many invoices, use `createVisibilityFilter`, which is
 * faster.
 */
export function canSeeInvoice(session: Session, invoice: StoredInvoice): boolean {
  const isForOwnMembers = createOwnMembersFilter(session);
  return isForOwnMembers(invoice) || isForFamily(invoice, session) || canCollectInvoice(session, invoice);
}

export function refuseUnlessTreasurer(session: Session): void {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
}

/** Whether an invoice is paid by the signed-in person’s family, or contains something for them. */
export function isForFamily(
  { userAccountId, stripeInvoiceItems }: Pick<StoredInvoice, 'userAccountId' | 'stripeInvoiceItems'>,
  session: Session,
): boolean {
  const userIds = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return userIds.some((id) => isInOwnFamily(session, id));
}
