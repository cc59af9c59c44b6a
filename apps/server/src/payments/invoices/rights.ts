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
 * Treasurers ask everybody for money, managers those on their teams. An administrator who is kept from the club's money
 * still looks after that of a team of their own.
 */
export function mayAsk(session: Session, userAccountId: number): boolean {
  if (session.treasurer) return true;
  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => collectsFor(session, teamId));
}

/** The same by what somebody does there: parents are on a team for their children's sake. */
const collectsFrom = (session: Session, userAccountId: number): boolean =>
  session.treasurer ||
  !!session.world
    .membership(session.club, userAccountId)
    ?.roles.some(({ teamId, name }) => name !== 'Guardian' && collectsFor(session, teamId));

/** Whether somebody may be asked to pay for these people: one of them, or who answers for them. */
export function mayAskFor(session: Session, payer: number, people: readonly number[]): boolean {
  return people.every(
    (id) => collectsFrom(session, id) && (paysFor(session, payer, id) || collectsFrom(session, payer)),
  );
}

const paysFor = ({ world, club }: Session, payer: number, id: number): boolean =>
  id === payer || !!world.membership(club, id)?.guardianIds.includes(payer);

/** The same at an event: who manages it may ask all whom it has invited, also those who only help out. */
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

/** Who collects what an invoice asks: of its people, or at its event. */
export const mayCollect = (session: Session, invoice: KeptInvoice): boolean =>
  collectsFromAll(session, invoice) || collectsAtEvent(session, invoice.eventFixtureId);

/** Not only at an event, to which others come as guests. */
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

/** Managers of an event, unless they are kept from the club's money and it isn't that of a team of their own. */
export function collectsAt(view: EventView, event: KeptEvent, session: Session): boolean {
  const isTold = !session.member.noPayments || event.contactLabelIds.some((id) => collectsFor(session, id));
  return session.treasurer || (isTold && view.manages(event));
}

export const collectsFor = (session: Session, teamId: number): boolean =>
  session.treasurer ||
  (session.manages(teamId) &&
    (!session.member.noPayments || session.world.managesTeam(session.member, teamId))) ||
  (!session.member.noPayments && teamsOfSections(session).has(teamId));

const ownLeft = new WeakMap<Session, ReadonlySet<number>>();

/** Whose payments are one's own: also those of children who have left the club while one answered for them. */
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
  // Who was in the club twice still is, and owes nothing twice.
  const here = left.length
    ? world.members(club).flatMap((one) => world.accounts.get(one.userAccountId) ?? [])
    : [];
  return left
    .filter(({ dob, ...name }) => !here.some((one) => isSamePerson(one, { ...name, dateOfBirth: dob ?? '' })))
    .map(({ userAccountId }) => userAccountId);
}

/** What members owe is known to them, their parents and those who collect it. */
export const maySee = (session: Session, userAccountId: number): boolean =>
  session.canActFor(userAccountId) || mayAsk(session, userAccountId);

const sections = new WeakMap<Session, ReadonlySet<number>>();

/** The teams and groups in the sections of which the person keeps the books. */
function teamsOfSections(session: Session): ReadonlySet<number> {
  const known = sections.get(session);
  if (known) return known;

  const kept = treasurerLabelIds(new View(session).me.addressLabels, new EventView(session).labels);
  const teams = new Set(kept.size ? withThoseBelow(session, [...kept]) : []);
  sections.set(session, teams);
  return teams;
}

/** Whoever plays or helps there. Parents are on a team for their children's sake, and owe others on their own account. */
function inOwnSections(session: Session): Set<number> {
  const teams = teamsOfSections(session);
  const members = teams.size ? session.world.members(session.club) : [];
  return new Set(
    members
      .filter(({ roles }) => roles.some(({ teamId, name }) => teams.has(teamId) && name !== 'Guardian'))
      .map(({ userAccountId }) => userAccountId),
  );
}

/** What reports show: treasurers all, and those of a section what its members were asked. */
export function reportedTo(session: Session): (invoice: KeptInvoice) => boolean {
  if (session.treasurer) return () => true;
  const members = session.member.noPayments ? new Set<number>() : inOwnSections(session);
  refuseUnless(members.size, 'Only treasurers can do this');
  return isForSome(members);
}

/** Parents pay for their children, so who pays isn't always who has it. */
const isForSome =
  (members: Pick<ReadonlySet<number>, 'has'>) =>
  ({ userAccountId, stripeInvoiceItems }: KeptInvoice): boolean =>
    stripeInvoiceItems.length
      ? stripeInvoiceItems.some((item) =>
          members.has(item.userAccountId > 0 ? item.userAccountId : userAccountId),
        )
      : members.has(userAccountId);

/** The same of who looks after a team, with what their own family was asked. */
export function seenBy(session: Session): (invoice: KeptInvoice) => boolean {
  if (session.treasurer) return () => true;
  const people = new Map<number, boolean>();
  const isSeen = (id: number) => {
    const known = people.get(id) ?? (answersFor(session, id) || collectsFrom(session, id));
    people.set(id, known);
    return known;
  };
  const isForThem = isForSome({ has: isSeen });
  return (invoice) => answersFor(session, invoice.userAccountId) || isForThem(invoice);
}

/** Of which invoices somebody is told: those that they or their members pay, have or collect. */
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
  refuseUnless(invoice, 'There is no such invoice');
  return invoice;
}

/** One invoice: who pays it, whom it is for, and who collects it. */
export const seesInvoice = (session: Session, invoice: KeptInvoice): boolean =>
  seenBy(session)(invoice) || concernsFamily(invoice, session) || mayCollect(session, invoice);

export function insistTreasurer(session: Session): void {
  refuseUnless(session.treasurer, 'Only treasurers can do this');
}

/** Whether the person or their children are charged or covered: either parent may have paid for a child. */
export function concernsFamily(
  { userAccountId, stripeInvoiceItems }: Pick<KeptInvoice, 'userAccountId' | 'stripeInvoiceItems'>,
  session: Session,
): boolean {
  const people = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return people.some((id) => answersFor(session, id));
}
