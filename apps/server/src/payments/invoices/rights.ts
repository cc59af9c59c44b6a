import { guardianIdsOf, treasurerLabelIds } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { View } from '../../contacts/records';
import { directoryOf } from '../../contacts/state';
import { eventsOf, withThoseBelow, type KeptEvent } from '../../events/state';
import { EventView } from '../../events/view';
import { refuseUnless, type Session } from '../../handlers';
import { isSamePerson } from '../../registration/same-person';
import { ledgerOf, type KeptInvoice } from './ledger';

/**
 * Whether the person may request payments from a member. Treasurers may ask everybody, and managers the members of
 * their teams. Administrators who are excluded from the club’s money may still ask the teams that they manage
 * themselves.
 */
export function mayAsk(session: Session, userAccountId: number): boolean {
  if (session.canManagePayments) return true;
  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => collectsFor(session, teamId));
}

/**
 * Whether the person may collect money from a member. Guardians on a team don’t count, because they are only there for
 * their children.
 */
const collectsFrom = (session: Session, userAccountId: number): boolean =>
  session.canManagePayments ||
  !!session.world
    .membership(session.club, userAccountId)
    ?.roles.some(({ teamId, name }) => name !== 'Guardian' && collectsFor(session, teamId));

/**
 * Whether the person may ask the payer to pay for these people. The payer must be one of them or their guardian, or
 * somebody from whom the person collects money anyway.
 */
export function mayAskFor(session: Session, payer: number, people: readonly number[]): boolean {
  return people.every(
    (id) => collectsFrom(session, id) && (paysFor(session, payer, id) || collectsFrom(session, payer)),
  );
}

const paysFor = ({ world, club }: Session, payer: number, id: number): boolean =>
  id === payer || !!world.membership(club, id)?.guardianIds.includes(payer);

/** Whether a manager of an event may ask the payer to pay for these invited people, also for helpers. */
export function mayAskAt(
  event: KeptEvent,
  payer: number,
  people: readonly number[],
  session: Session,
): boolean {
  const view = new EventView(session);
  const isInvited = (id: number) => view.calendar.placesOf(event).has(id);
  return (
    collectsAt(view, event, session) && people.every((id) => isInvited(id) && paysFor(session, payer, id))
  );
}

/** Whether the person may collect the money for an invoice, because of the people in it or because of its event. */
export const mayCollect = (session: Session, invoice: KeptInvoice): boolean =>
  collectsFromAll(session, invoice) || collectsAtEvent(session, invoice.eventFixtureId);

/**
 * Whether the person may collect money from everybody in an invoice. Managing the event isn’t enough, because its
 * guests may belong to other teams.
 */
export function collectsFromAll(session: Session, invoice: KeptInvoice): boolean {
  const { userAccountId: payer, stripeInvoiceItems } = invoice;
  const people = stripeInvoiceItems.map((item) => (item.userAccountId > 0 ? item.userAccountId : payer));
  return (people.length ? people : [payer]).every((id) => collectsFrom(session, id));
}

const collecting = new WeakMap<Session, Map<number, boolean>>();

function collectsAtEvent(session: Session, eventFixtureId: number): boolean {
  const event = eventsOf(session.world)(session.club).get(eventFixtureId);
  if (!event) return false;

  const known = collecting.get(session) ?? new Map<number, boolean>();
  collecting.set(session, known);
  const isTheirs = known.get(eventFixtureId) ?? collectsAt(new EventView(session), event, session);
  known.set(eventFixtureId, isTheirs);
  return isTheirs;
}

/**
 * Whether the person may collect money at an event: treasurers and the event’s managers. Those who are excluded from
 * the club’s money must manage one of its teams.
 */
export function collectsAt(view: EventView, event: KeptEvent, session: Session): boolean {
  const isTold = !session.member.noPayments || event.contactLabelIds.some((id) => collectsFor(session, id));
  return session.canManagePayments || (isTold && view.manages(event));
}

export const collectsFor = (session: Session, teamId: number): boolean =>
  session.canManagePayments ||
  (session.canManageTeam(teamId) &&
    (!session.member.noPayments || session.world.isManagerOfTeam(session.member, teamId))) ||
  (!session.member.noPayments && teamsOfSections(session).has(teamId));

const ownLeft = new WeakMap<Session, ReadonlySet<number>>();

/**
 * Whether somebody’s payments concern the person themselves. This includes children who have left the club while the
 * person was their guardian.
 */
export function answersFor(session: Session, userAccountId: number): boolean {
  if (session.canActFor(userAccountId)) return true;
  const left = ownLeft.get(session) ?? new Set(childrenLeft([session.userId], session));
  ownLeft.set(session, left);
  return left.has(userAccountId);
}

export function childrenLeft(parents: readonly number[], { world, club, clubRecord }: Session): number[] {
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
export const maySee = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || mayAsk(session, userAccountId);

const sections = new WeakMap<Session, ReadonlySet<number>>();

/** The teams and groups in the sections whose treasurer the person is. */
function teamsOfSections(session: Session): ReadonlySet<number> {
  const known = sections.get(session);
  if (known) return known;

  const kept = treasurerLabelIds(new View(session).me.addressLabels, new EventView(session).labels);
  const teams = new Set(kept.size ? withThoseBelow(session, [...kept]) : []);
  sections.set(session, teams);
  return teams;
}

/** The members of these sections. Guardians don’t count, because they are only there for their children. */
function inOwnSections(session: Session): Set<number> {
  const teams = teamsOfSections(session);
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
export function reportedTo(session: Session): (invoice: KeptInvoice) => boolean {
  if (session.canManagePayments) return () => true;
  const members = session.member.noPayments ? new Set<number>() : inOwnSections(session);
  refuseUnless(members.size, 'Only treasurers can do this');
  return isForSome(members);
}

/** Whether an invoice is for one of these members. The payer may be somebody else, such as a parent. */
const isForSome =
  (members: Pick<ReadonlySet<number>, 'has'>) =>
  ({ userAccountId, stripeInvoiceItems }: KeptInvoice): boolean =>
    stripeInvoiceItems.length
      ? stripeInvoiceItems.some((item) =>
          members.has(item.userAccountId > 0 ? item.userAccountId : userAccountId),
        )
      : members.has(userAccountId);

/** Returns a test for the invoices of the person’s family, and of the members from whom they collect money. */
export function seenBy(session: Session): (invoice: KeptInvoice) => boolean {
  if (session.canManagePayments) return () => true;
  const people = new Map<number, boolean>();
  const isSeen = (id: number) => {
    const known = people.get(id) ?? (answersFor(session, id) || collectsFrom(session, id));
    people.set(id, known);
    return known;
  };
  const isForThem = isForSome({ has: isSeen });
  return (invoice) => answersFor(session, invoice.userAccountId) || isForThem(invoice);
}

/**
 * Returns a test for all invoices that the person may see: those that their family or members pay or benefit from, and
 * those that they collect at events.
 */
export function toldTo(session: Session): (invoice: KeptInvoice) => boolean {
  const isSeen = seenBy(session);
  return (one) => isSeen(one) || concernsFamily(one, session) || collectsAtEvent(session, one.eventFixtureId);
}

export function billsFor(session: Session): (invoices: readonly KeptInvoice[]) => Invoice[] {
  const isTold = toldTo(session);
  const ledger = ledgerOf(session.world)(session.club);
  return (invoices) =>
    invoices.filter(isTold).map((kept) => {
      const { unseen, paidFrom, takenOff, credited, collectedSince, awaitsMonth, whole, joined, ...invoice } =
        kept;
      void [unseen, takenOff, credited, collectedSince, awaitsMonth, whole, joined];
      const movedFromId = paidFrom?.invoice?.stripeInvoiceId;
      const partPaid = ledger.partPaid(kept);
      return { ...invoice, ...(movedFromId && { movedFromId }), ...(partPaid && { partPaid }) };
    });
}

export function billFor(session: Session, kept: KeptInvoice): Invoice {
  const [invoice] = billsFor(session)([kept]);
  refuseUnless(invoice, 'We can’t find this invoice');
  return invoice;
}

/** Whether the person may see one invoice. For many invoices, use `toldTo`. */
export const seesInvoice = (session: Session, invoice: KeptInvoice): boolean =>
  seenBy(session)(invoice) || concernsFamily(invoice, session) || mayCollect(session, invoice);

export function insistTreasurer(session: Session): void {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
}

/**
 * Whether an invoice is for the person’s family, or their family has to pay it. The other parent may have paid for a
 * child.
 */
export function concernsFamily(
  { userAccountId, stripeInvoiceItems }: Pick<KeptInvoice, 'userAccountId' | 'stripeInvoiceItems'>,
  session: Session,
): boolean {
  const people = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return people.some((id) => answersFor(session, id));
}
