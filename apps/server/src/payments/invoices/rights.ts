import { guardianIdsOf, treasurerLabelIds } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { View } from '../../contacts/records';
import { directoryOf } from '../../contacts/state';
import { eventsOf, withThoseBelow, type KeptEvent } from '../../events/state';
import { EventView } from '../../events/view';
import { refuseUnless, type Session } from '../../handlers';
import { isSamePerson } from '../../registration/same-person';
import { ledgerOf, type StoredInvoice } from './ledger';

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
const canCollectFrom = (session: Session, userAccountId: number): boolean =>
  session.canManagePayments ||
  !!session.world
    .membership(session.club, userAccountId)
    ?.roles.some(({ teamId, name }) => name !== 'Guardian' && canCollectForTeam(session, teamId));

/**
 * Whether the person may ask the payer to pay for these people. The payer must be one of them or their guardian, or
 * somebody from whom the person collects money anyway.
 */
export function canRequestPaymentFor(session: Session, payer: number, people: readonly number[]): boolean {
  return people.every(
    (id) => canCollectFrom(session, id) && (canPayFor(session, payer, id) || canCollectFrom(session, payer)),
  );
}

const canPayFor = ({ world, club }: Session, payer: number, id: number): boolean =>
  id === payer || !!world.membership(club, id)?.guardianIds.includes(payer);

/** Whether a manager of an event may ask the payer to pay for these invited people, also for helpers. */
export function canChargeAtEvent(
  event: KeptEvent,
  payer: number,
  people: readonly number[],
  session: Session,
): boolean {
  const view = new EventView(session);
  const isInvited = (id: number) => view.calendar.placesOf(event).has(id);
  return (
    canCollectAtEvent(view, event, session) &&
    people.every((id) => isInvited(id) && canPayFor(session, payer, id))
  );
}

/** Whether the person may collect the money for an invoice, because of the people in it or because of its event. */
export const canCollectInvoice = (session: Session, invoice: StoredInvoice): boolean =>
  canCollectFromEverybody(session, invoice) || canCollectAtEventWithId(session, invoice.eventFixtureId);

/**
 * Whether the person may collect money from everybody in an invoice. Managing the event isn’t enough, because its
 * guests may belong to other teams.
 */
export function canCollectFromEverybody(session: Session, invoice: StoredInvoice): boolean {
  const { userAccountId: payer, stripeInvoiceItems } = invoice;
  const people = stripeInvoiceItems.map((item) => (item.userAccountId > 0 ? item.userAccountId : payer));
  return (people.length ? people : [payer]).every((id) => canCollectFrom(session, id));
}

const collectibleEvents = new WeakMap<Session, Map<number, boolean>>();

function canCollectAtEventWithId(session: Session, eventFixtureId: number): boolean {
  const event = eventsOf(session.world)(session.club).get(eventFixtureId);
  if (!event) return false;

  const known = collectibleEvents.get(session) ?? new Map<number, boolean>();
  collectibleEvents.set(session, known);
  const isTheirs = known.get(eventFixtureId) ?? canCollectAtEvent(new EventView(session), event, session);
  known.set(eventFixtureId, isTheirs);
  return isTheirs;
}

/**
 * Whether the person may collect money at an event: treasurers and the event’s managers. Those who are excluded from
 * the club’s money must manage one of its teams.
 */
export function canCollectAtEvent(view: EventView, event: KeptEvent, session: Session): boolean {
  const isTold =
    !session.member.noPayments || event.contactLabelIds.some((id) => canCollectForTeam(session, id));
  return session.canManagePayments || (isTold && view.manages(event));
}

export const canCollectForTeam = (session: Session, teamId: number): boolean =>
  session.canManagePayments ||
  (session.canManageTeam(teamId) &&
    (!session.member.noPayments || session.world.isManagerOfTeam(session.member, teamId))) ||
  (!session.member.noPayments && teamsAsTreasurer(session).has(teamId));

const ownFormerChildren = new WeakMap<Session, ReadonlySet<number>>();

/**
 * Whether somebody’s payments concern the person themselves. This includes children who have left the club while the
 * person was their guardian.
 */
export function isResponsibleFor(session: Session, userAccountId: number): boolean {
  if (session.canActFor(userAccountId)) return true;
  const left = ownFormerChildren.get(session) ?? new Set(formerChildrenOf([session.userId], session));
  ownFormerChildren.set(session, left);
  return left.has(userAccountId);
}

export function formerChildrenOf(parents: readonly number[], { world, club, clubRecord }: Session): number[] {
  const left = [...(directoryOf(world).left.get(club)?.values() ?? [])].filter(
    (one) =>
      guardianIdsOf(one, clubRecord.addressBookId).some((id) => parents.includes(id)) &&
      !world.membership(club, one.userAccountId),
  );
  // Leave out people who had two records in the club and are still members with the other one.
  const here = left.length
    ? world.members(club).flatMap((one) => world.accounts.get(one.userAccountId) ?? [])
    : [];
  return left
    .filter(({ dob, ...name }) => !here.some((one) => isSamePerson(one, { ...name, dateOfBirth: dob ?? '' })))
    .map(({ userAccountId }) => userAccountId);
}

/** Whether the person may see what a member owes: the family, and people who may request payments. */
export const canSeePayments = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || canRequestPayment(session, userAccountId);

const treasurerTeams = new WeakMap<Session, ReadonlySet<number>>();

/** The teams and groups in the sections whose treasurer the person is. */
function teamsAsTreasurer(session: Session): ReadonlySet<number> {
  const known = treasurerTeams.get(session);
  if (known) return known;

  const kept = treasurerLabelIds(new View(session).me.addressLabels, new EventView(session).labels);
  const teams = new Set(kept.size ? withThoseBelow(session, [...kept]) : []);
  treasurerTeams.set(session, teams);
  return teams;
}

/** The members of these sections. Guardians don’t count, because they are only there for their children. */
function membersAsTreasurer(session: Session): Set<number> {
  const teams = teamsAsTreasurer(session);
  const members = teams.size ? session.world.members(session.club) : [];
  return new Set(
    members
      .filter(({ roles }) => roles.some(({ teamId, name }) => teams.has(teamId) && name !== 'Guardian'))
      .map(({ userAccountId }) => userAccountId),
  );
}

/**
 * Returns a test for the invoices in the person’s reports. Treasurers see all, and treasurers of a section those for
 * its members.
 */
export function createReportFilter(session: Session): (invoice: StoredInvoice) => boolean {
  if (session.canManagePayments) return () => true;
  const members = session.member.noPayments ? new Set<number>() : membersAsTreasurer(session);
  refuseUnless(members.size, 'Only treasurers can do this');
  return createBuyerFilter(members);
}

/** Whether an invoice is for one of these members. The payer may be somebody else, such as a parent. */
const createBuyerFilter =
  (members: Pick<ReadonlySet<number>, 'has'>) =>
  ({ userAccountId, stripeInvoiceItems }: StoredInvoice): boolean =>
    stripeInvoiceItems.length
      ? stripeInvoiceItems.some((item) =>
          members.has(item.userAccountId > 0 ? item.userAccountId : userAccountId),
        )
      : members.has(userAccountId);

/** Returns a test for the invoices of the person’s family, and of the members from whom they collect money. */
export function createMembersFilter(session: Session): (invoice: StoredInvoice) => boolean {
  if (session.canManagePayments) return () => true;
  const people = new Map<number, boolean>();
  const isSeen = (id: number) => {
    const known = people.get(id) ?? (isResponsibleFor(session, id) || canCollectFrom(session, id));
    people.set(id, known);
    return known;
  };
  const isForThem = createBuyerFilter({ has: isSeen });
  return (invoice) => isResponsibleFor(session, invoice.userAccountId) || isForThem(invoice);
}

/**
 * Returns a test for all invoices that the person may see: those that their family or members pay or benefit from, and
 * those that they collect at events.
 */
export function createVisibilityFilter(session: Session): (invoice: StoredInvoice) => boolean {
  const isSeen = createMembersFilter(session);
  return (one) =>
    isSeen(one) || isForFamily(one, session) || canCollectAtEventWithId(session, one.eventFixtureId);
}

export function visibleInvoicesFor(session: Session): (invoices: readonly StoredInvoice[]) => Invoice[] {
  const isTold = createVisibilityFilter(session);
  const ledger = ledgerOf(session.world)(session.club);
  return (invoices) =>
    invoices.filter(isTold).map((kept) => {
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
      } = kept;
      void [
        unseen,
        partPayments,
        usedCredits,
        directDebitStartedAt,
        awaitsMonthlyPayment,
        originalAmounts,
        joinedTeams,
      ];
      const movedFromId = paidFrom?.invoice?.stripeInvoiceId;
      const partPaid = ledger.sumOfPartPayments(kept);
      return { ...invoice, ...(movedFromId && { movedFromId }), ...(partPaid && { partPaid }) };
    });
}

export function visibleInvoice(session: Session, kept: StoredInvoice): Invoice {
  const [invoice] = visibleInvoicesFor(session)([kept]);
  refuseUnless(invoice, 'We can’t find this invoice');
  return invoice;
}

/** Whether the person may see one invoice. For many invoices, use `createVisibilityFilter`. */
export const canSeeInvoice = (session: Session, invoice: StoredInvoice): boolean =>
  createMembersFilter(session)(invoice) ||
  isForFamily(invoice, session) ||
  canCollectInvoice(session, invoice);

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
  const people = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return people.some((id) => isResponsibleFor(session, id));
}
