import type { Invoice } from '@common/wire/payments/invoices';
import { insist, type Session } from '../../handlers';

/** Treasurers ask everybody for money, managers those on their teams. */
export function mayAsk(session: Session, userAccountId: number): boolean {
  if (session.treasurer) return true;
  if (session.member.noPayments) return false;
  const member = session.world.membership(session.club, userAccountId);
  return !!member && member.roles.some(({ teamId }) => session.manages(teamId));
}

/** What members owe is known to them, their parents and those who collect it. */
export const maySee = (session: Session, userAccountId: number): boolean =>
  session.speaksFor(userAccountId) || mayAsk(session, userAccountId);

/** The same for many invoices of few people. */
export function seenBy(session: Session): (invoice: Invoice) => boolean {
  if (session.treasurer) return () => true;
  const people = new Map<number, boolean>();
  return ({ userAccountId }) => {
    const known = people.get(userAccountId) ?? maySee(session, userAccountId);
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
