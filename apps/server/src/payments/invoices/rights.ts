import { guardianIdsOf, treasurerLabelIds } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { MemberView } from '../../contacts/records';
import { directoryOf } from '../../contacts/state';
import { eventsOf, withTeamsBelow, type StoredEvent } from '../../events/state';
import { EventView } from '../../events/view';
import { refuseUnless, type Session } from '../../handlers';
import { isSamePerson } from '../../registration/same-person';
import type { Account, Member } from '../../world';
import { ledgerOf, type StoredInvoice } from './ledger';

type InvoiceTest = (invoice: StoredInvoice) => boolean;

/**
 * Whether the person may request payments from a member. Treasurers may ask everybody, and managers the members of
 * their teams. Administrators who are excluded from the club’s money may still ask the teams that they manage
 * themselves.
 */
export function canRequestPayment(session: Session, userAccountId: number): boolean {
  if (session.canManagePayments) return true;

  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => canCollectForTeam(session, teamId));
}

/**
 * Whether the person may collect money from a member. Guardians on a team don’t count, because they are only there for
 * their children.
 */
function canCollectFrom(session: Session, userAccountId: number): boolean {
  if (session.canManagePayments) return true;

  const member = session.world.membership(session.club, userAccountId);
  const ownRoles = (member?.roles ?? []).filter(({ name }) => name !== 'Guardian');
  return ownRoles.some(({ teamId }) => canCollectForTeam(session, teamId));
}

/**
 * Whether the person may ask the payer to pay for these people. The payer must be one of them or their guardian, or
 * somebody from whom the person collects money anyway.
 */
export function canRequestPaymentFor(
  session: Session,
  payerId: number,
  buyerIds: readonly number[],
): boolean {
  return buyerIds.every((buyerId) => {
    const isFamily = canPayFor(session, payerId, buyerId);
    return canCollectFrom(session, buyerId) && (isFamily || canCollectFrom(session, payerId));
  });
}

/** Whether the payer is this person or their guardian. */
function canPayFor({ world, club }: Session, payerId: number, userAccountId: number): boolean {
  const guardianIds = world.membership(club, userAccountId)?.guardianIds ?? [];
  return userAccountId === payerId || guardianIds.includes(payerId);
}

/** Whether a manager of an event may ask the payer to pay for these people. All of them must be invited. */
export function canChargeAtEvent(
  event: StoredEvent,
  payerId: number,
  buyerIds: readonly number[],
  session: Session,
): boolean {
  const view = new EventView(session);
  if (!canCollectAtEvent(view, event, session)) return false;

  const places = view.calendar.inviteesOf(event);
  return buyerIds.every((buyerId) => places.has(buyerId) && canPayFor(session, payerId, buyerId));
}

/** Whether the person may collect the money for an invoice, because of the people in it or because of its event. */
export function canCollectInvoice(session: Session, invoice: StoredInvoice): boolean {
  return (
    canCollectFromEverybody(session, invoice) || canCollectAtEventWithId(session, invoice.eventFixtureId)
  );
}

/**
 * Whether the person may collect money from everybody in an invoice. Managing the event isn’t enough, because its
 * guests may belong to other teams.
 */
export function canCollectFromEverybody(session: Session, invoice: StoredInvoice): boolean {
  return buyerIdsOf(invoice).every((id) => canCollectFrom(session, id));
}

/** The members for whom an invoice is. Guests count as the member who pays for them. */
function buyerIdsOf({ userAccountId: payerId, stripeInvoiceItems }: StoredInvoice): number[] {
  if (!stripeInvoiceItems.length) return [payerId];

  return stripeInvoiceItems.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payerId));
}

/** Remembers for each request at which events the person may collect money, by event id. */
const collectibleEvents = new WeakMap<Session, Map<number, boolean>>();

function canCollectAtEventWithId(session: Session, eventFixtureId: number): boolean {
  const event = eventsOf(session.world)(session.club).get(eventFixtureId);
  if (!event) return false;

  const rightsByEvent = collectibleEvents.get(session) ?? new Map<number, boolean>();
  collectibleEvents.set(session, rightsByEvent);
  const canCollect =
    rightsByEvent.get(eventFixtureId) ?? canCollectAtEvent(new EventView(session), event, session);
  rightsByEvent.set(eventFixtureId, canCollect);
  return canCollect;
}

/**
 * Whether the person may collect money at an event: treasurers and the event’s managers. Those who are excluded from
 * the club’s money must manage one of its teams.
 */
export function canCollectAtEvent(view: EventView, event: StoredEvent, session: Session): boolean {
  if (session.canManagePayments) return true;

  const isExcluded = session.member.noPayments;
  const canCollect = !isExcluded || event.contactLabelIds.some((id) => canCollectForTeam(session, id));
  return canCollect && view.canManage(event);
}

/** Whether the person may collect money from a team: treasurers of the club or of its section, and its managers. */
export function canCollectForTeam(session: Session, teamId: number): boolean {
  if (session.canManagePayments) return true;

  const isExcluded = session.member.noPayments;
  if (isExcluded) {
    // Administrators can manage all teams. If they are excluded from the club’s money, they must be managers themselves.
    return session.canManageTeam(teamId) && session.world.isManagerOfTeam(session.member, teamId);
  }
  return session.canManageTeam(teamId) || teamsAsTreasurer(session).has(teamId);
}

/** Remembers for each request which children of the person have left the club. */
const ownFormerChildren = new WeakMap<Session, ReadonlySet<number>>();

/**
 * Whether somebody’s payments concern the person themselves. This includes children who have left the club while the
 * person was their guardian.
 */
export function isResponsibleFor(session: Session, userAccountId: number): boolean {
  if (session.canActFor(userAccountId)) return true;

  const formerChildren =
    ownFormerChildren.get(session) ?? new Set(formerChildrenOf([session.userId], session));
  ownFormerChildren.set(session, formerChildren);
  return formerChildren.has(userAccountId);
}

/** Finds the children of these people who have left the club. Their invoices may still be due. */
export function formerChildrenOf(guardianIds: readonly number[], session: Session): number[] {
  const { world, club, clubRecord } = session;
  const formerMembers = [...(directoryOf(world).formerMembers.get(club)?.values() ?? [])];
  const formerChildren = formerMembers.filter((formerMember) => {
    const formerGuardianIds = guardianIdsOf(formerMember, clubRecord.addressBookId);
    const isChild = formerGuardianIds.some((id) => guardianIds.includes(id));
    return isChild && !world.membership(club, formerMember.userAccountId);
  });
  if (!formerChildren.length) return [];

  // Leave out people who had two records in the club and are still members with the other one.
  const currentAccounts = accountsOf(world.members(club), session);
  const isStillMember = ({ firstName, lastName, dob }: (typeof formerChildren)[number]) => {
    const child = { firstName, lastName, dateOfBirth: dob ?? '' };
    return currentAccounts.some((account) => isSamePerson(account, child));
  };
  return formerChildren.filter((child) => !isStillMember(child)).map(({ userAccountId }) => userAccountId);
}

const accountsOf = (members: readonly Member[], { world }: Session): Account[] =>
  members.flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? []);

/** Whether the person may see what a member owes: the family, and people who may request payments. */
export const canSeePayments = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || canRequestPayment(session, userAccountId);

/** Remembers the result of `teamsAsTreasurer` for each request. */
const treasurerTeams = new WeakMap<Session, ReadonlySet<number>>();

/** The teams and groups in the sections whose treasurer the person is. */
function teamsAsTreasurer(session: Session): ReadonlySet<number> {
  const cachedTeams = treasurerTeams.get(session);
  if (cachedTeams) return cachedTeams;

  const { addressLabels } = new MemberView(session).ownContact;
  const sectionIds = treasurerLabelIds(addressLabels, new EventView(session).labels);
  const teams = new Set(sectionIds.size ? withTeamsBelow(session, [...sectionIds]) : []);
  treasurerTeams.set(session, teams);
  return teams;
}

/**
 * The members of the sections whose treasurer the person is. Guardians don’t count, because they are only there for
 * their children.
 */
function membersAsTreasurer(session: Session): Set<number> {
  const teams = teamsAsTreasurer(session);
  if (!teams.size) return new Set();

  const members = session.world
    .members(session.club)
    .filter(({ roles }) => roles.some(({ teamId, name }) => teams.has(teamId) && name !== 'Guardian'));
  return new Set(members.map(({ userAccountId }) => userAccountId));
}

/**
 * Returns a test for the invoices in the person’s reports. Treasurers see all, and treasurers of a section those for
 * its members.
 */
export function createReportFilter(session: Session): InvoiceTest {
  if (session.canManagePayments) return () => true;

  const isExcluded = session.member.noPayments;
  const memberIds = isExcluded ? new Set<number>() : membersAsTreasurer(session);
  refuseUnless(memberIds.size, 'Only treasurers can do this');
  return (invoice) => buyerIdsOf(invoice).some((id) => memberIds.has(id));
}

/** Returns a test for the invoices of the person’s family, and of the members from whom they collect money. */
export function createMembersFilter(session: Session): InvoiceTest {
  if (session.canManagePayments) return () => true;

  const rightsByMember = new Map<number, boolean>();
  const canSeeMember = (id: number) => {
    const canSee = rightsByMember.get(id) ?? (isResponsibleFor(session, id) || canCollectFrom(session, id));
    rightsByMember.set(id, canSee);
    return canSee;
  };
  return (invoice) =>
    isResponsibleFor(session, invoice.userAccountId) || buyerIdsOf(invoice).some(canSeeMember);
}

/**
 * Returns a test for all invoices that the person may see: those that their family or members pay or benefit from, and
 * those that they collect at events.
 */
export function createVisibilityFilter(session: Session): InvoiceTest {
  const isForOwnMembers = createMembersFilter(session);
  return (invoice) =>
    isForOwnMembers(invoice) ||
    isForFamily(invoice, session) ||
    canCollectAtEventWithId(session, invoice.eventFixtureId);
}

/**
 * Returns a function that turns stored invoices into what the person may see. It leaves out invoices of other people,
 * and fields that only the server needs.
 */
export function visibleInvoicesFor(session: Session): (invoices: readonly StoredInvoice[]) => Invoice[] {
  const isVisible = createVisibilityFilter(session);
  return (invoices) => invoices.filter(isVisible).map((invoice) => withoutServerFields(invoice, session));
}

function withoutServerFields(storedInvoice: StoredInvoice, { world, club }: Session): Invoice {
  const {
    unseen,
    paidFrom,
    partPayments,
    usedCredits,
    directDebitStartedAt,
    awaitsMonthlyPayment,
    originalAmounts,
    joinedTeams,
    ...invoice
  } = storedInvoice;
  // This only tells the linter that these fields are left out on purpose.
  void [
    unseen,
    partPayments,
    usedCredits,
    directDebitStartedAt,
    awaitsMonthlyPayment,
    originalAmounts,
    joinedTeams,
  ];

  const visibleInvoice: Invoice = invoice;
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

/** Like `visibleInvoicesFor`, for one invoice. Refuses the request if the person may not see it. */
export function visibleInvoice(session: Session, storedInvoice: StoredInvoice): Invoice {
  const [invoice] = visibleInvoicesFor(session)([storedInvoice]);
  refuseUnless(invoice, 'We can’t find this invoice');
  return invoice;
}

/** Whether the person may see one invoice. For many invoices, use `createVisibilityFilter`. */
export function canSeeInvoice(session: Session, invoice: StoredInvoice): boolean {
  const isForOwnMembers = createMembersFilter(session);
  return isForOwnMembers(invoice) || isForFamily(invoice, session) || canCollectInvoice(session, invoice);
}

export function refuseUnlessTreasurer(session: Session): void {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
}

/**
 * Whether an invoice is for the person’s family, or their family has to pay it. The other parent may have paid for a
 * child.
 */
export function isForFamily(
  { userAccountId, stripeInvoiceItems }: Pick<StoredInvoice, 'userAccountId' | 'stripeInvoiceItems'>,
  session: Session,
): boolean {
  const userIds = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return userIds.some((id) => isResponsibleFor(session, id));
}
