import { treasurerLabelIds } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { View } from '../../contacts/records';
import { withThoseBelow } from '../../events/state';
import { EventView } from '../../events/view';
import { insist, type Session } from '../../handlers';

/**
 * Treasurers ask everybody for money, managers those on their teams. An administrator who is kept from the club's money
 * still looks after that of a team of their own.
 */
export function mayAsk(session: Session, userAccountId: number): boolean {
  if (session.treasurer) return true;
  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => collectsFor(session, teamId));
}

export const collectsFor = (session: Session, teamId: number): boolean =>
  session.treasurer ||
  (session.manages(teamId) && (!session.member.noPayments || session.world.leads(session.member, teamId))) ||
  (!session.member.noPayments && teamsOfSections(session).has(teamId));

/** What members owe is known to them, their parents and those who collect it. */
export const maySee = (session: Session, userAccountId: number): boolean =>
  session.speaksFor(userAccountId) || mayAsk(session, userAccountId);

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

function inOwnSections(session: Session): Set<number> {
  const teams = teamsOfSections(session);
  const members = teams.size ? session.world.members(session.club) : [];
  return new Set(
    members
      .filter(({ roles }) => roles.some(({ teamId }) => teams.has(teamId)))
      .map(({ userAccountId }) => userAccountId),
  );
}

/** What reports show: treasurers all, and those of a section what its members were asked. */
export function reportedTo(session: Session): (invoice: Invoice) => boolean {
  if (session.treasurer) return () => true;
  const members = session.member.noPayments ? new Set<number>() : inOwnSections(session);
  insist(members.size, 'Only treasurers can do this');
  return ({ userAccountId }) => members.has(userAccountId);
}

/** The same for many invoices of few people. */
export function seenBy(session: Session): (invoice: Invoice) => boolean {
  if (session.treasurer) return () => true;
  const people = new Map<number, boolean>();
  const ofSections = session.member.noPayments ? new Set<number>() : inOwnSections(session);
  return ({ userAccountId }) => {
    const known =
      people.get(userAccountId) ?? (ofSections.has(userAccountId) || maySee(session, userAccountId));
    people.set(userAccountId, known);
    return known;
  };
}

export function insistTreasurer(session: Session): void {
  insist(session.treasurer, 'Only treasurers can do this');
}

/** Whether the person or their children are charged or covered: either parent may have paid for a child. */
export function concernsFamily(
  { userAccountId, stripeInvoiceItems }: Pick<Invoice, 'userAccountId' | 'stripeInvoiceItems'>,
  session: Session,
): boolean {
  const people = [userAccountId, ...stripeInvoiceItems.map((item) => item.userAccountId)];
  return people.some((id) => session.speaksFor(id));
}
