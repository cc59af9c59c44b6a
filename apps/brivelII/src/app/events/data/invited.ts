import type { EventFixture, EventUser, EventUsersData } from '@common/wire/events';
import type { EventInvoiceSummary } from '@common/wire/payments/invoices';

/** The event with its invited people, what was paid, and the place of who looks. */
export function withInvited(event: EventFixture, users: EventUser[], viewerId: number): EventFixture {
  const before = event.eventUsersData;
  const data = before?.paymentData ? withPayments(users, before.paymentData) : users;
  const eventUsersData: EventUsersData = { ...before, data, lastUpdated: Date.now() };
  const own = users.find(({ userAccountId }) => userAccountId === viewerId);
  return { ...event, eventUsersData, ...(own && { eventUserStatus: own }) };
}

/** Those of a family who are asked. Until the invited people are known that is everybody. */
export function invitedAmong<Person extends { userAccountId: number }>(
  people: readonly Person[],
  { eventUsersData, eventUserStatus }: Pick<EventFixture, 'eventUsersData' | 'eventUserStatus'>,
): Person[] {
  if (!eventUsersData) return [...people];
  const invited = new Set(eventUsersData.data.map(({ userAccountId }) => userAccountId));
  return people.filter(
    ({ userAccountId }) => invited.has(userAccountId) || eventUserStatus?.userAccountId === userAccountId,
  );
}

/** Puts a record in the place of the one of the same person, or behind the others. */
export function putUser(users: readonly EventUser[], user: EventUser): EventUser[] {
  const isSame = (other: EventUser) => other.userAccountId === user.userAccountId;
  return users.some(isSame) ? users.map((other) => (isSame(other) ? user : other)) : [...users, user];
}

/** Writes the fields that say something over those of the same person. */
export function fillUsers(users: readonly EventUser[], changes: readonly Partial<EventUser>[]): EventUser[] {
  const byId = new Map(changes.map((change) => [change.userAccountId, change]));
  return users.map((user) => {
    const change = byId.get(user.userAccountId);
    return change
      ? { ...user, ...Object.fromEntries(Object.entries(change).filter(([, value]) => value)) }
      : user;
  });
}

/** Who has paid for the event, and who owes. Money that went back pays for nothing. */
export function withPayments(users: readonly EventUser[], summary: EventInvoiceSummary): EventUser[] {
  const owing = new Map(summary.owingInvoices.map((invoice) => [invoice.userAccountId, invoice]));
  const paid = new Map(
    summary.paidInvoices
      .filter(({ refundedTimestamp }) => !(refundedTimestamp > 0))
      .map((invoice) => [invoice.userAccountId, invoice]),
  );
  return users.map((user) => {
    const unpaid = { ...user, paid: undefined, paidInvoice: undefined };
    const due = owing.get(user.userAccountId);
    if (due) return { ...unpaid, paid: 0, paidInvoice: due };
    const invoice = paid.get(user.userAccountId);
    return invoice ? { ...unpaid, paid: invoice.paidTimestamp, paidInvoice: invoice } : unpaid;
  });
}
