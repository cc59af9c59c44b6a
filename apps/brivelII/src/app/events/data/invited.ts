import { currentResponse, sellsTickets } from '@common/events';
import { isCredit, isDeferredInvoice, isPaymentExpected } from '@common/invoices';
import { managerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import type { EventFixture, EventUser, EventUsersData, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';

/**
 * The event with its invited people, what was paid, and the place of who looks. What came with somebody's place is newer
 * than the invoices that are known.
 */
export function withInvited(event: EventFixture, users: EventUser[], viewerId: number): EventFixture {
  const before = event.eventUsersData;
  const known = before?.paymentData ? withPayments(users, before.paymentData) : users;
  const paying = known.map((user, index) => {
    const { paid } = users[index] ?? {};
    return paid === undefined || !!paid === !!user.paid ? user : users[index]!;
  });
  const data = withOtherSelections(paying, before?.otherSelectionData);
  const eventUsersData: EventUsersData = { ...before, data, lastUpdated: Date.now() };
  // Who left a team isn't asked any more.
  const own = users.find(({ userAccountId }) => userAccountId === viewerId) ?? null;
  return { ...event, eventUsersData, eventUserStatus: own };
}

/** Each with what they are picked for elsewhere on that day, as far as that was asked. */
export function withOtherSelections(
  users: EventUser[],
  texts: EventUsersData['otherSelectionData'],
): EventUser[] {
  return texts ? users.map((user) => ({ ...user, otherSelections: texts[user.userAccountId] ?? [] })) : users;
}

/** The event with what its invoices say of the people who are invited. */
export function withInvoices(event: EventFixture, paymentData: EventInvoiceSummary): EventFixture {
  const { eventUsersData, eventUserStatus } = event;
  const own = eventUserStatus && withPayments([eventUserStatus], paymentData)[0];
  const shown = { ...event, ...(own && { eventUserStatus: own }) };
  if (!eventUsersData) return shown;

  const data = withPayments(eventUsersData.data, paymentData);
  return {
    ...shown,
    eventUsersData: { ...eventUsersData, data, paymentData, paymentDataLastUpdated: Date.now() },
  };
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

/** Whom people ask when they can't answer themselves any more. Clubs have names of their own for who manages a team. */
export function isAsked(
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
  { roleInTeam = '', userType, contact }: Pick<EventUser, 'roleInTeam' | 'userType' | 'contact'>,
): boolean {
  const managed = managerLabelIds(contact?.addressLabels);
  const isManager = contactLabelIds.some((id) => managed.has(id));
  return isManager || /manager|captain|coach/i.test(`${roleInTeam} ${userType}`);
}

/** The place of somebody whom the server hasn't invited yet. */
export const newcomer = (eventFixtureId: number, userAccountId: number): EventUser => ({
  eventUserId: 0,
  eventFixtureId,
  userAccountId,
  responseType: null,
  selected: -1,
  draftSelection: -1,
  player: true,
});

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

/**
 * Who has paid for the event, and who owes. Money that went back pays for nothing, and a fine for no place. What is being
 * collected counts as paid.
 */
export function withPayments(users: readonly EventUser[], summary: EventInvoiceSummary): EventUser[] {
  const owing = summary.owingInvoices.filter(isForPlace);
  const owed = byPerson(owing.filter((invoice) => !isPaymentExpected(invoice)));
  const collected = byPerson(owing.filter(isPaymentExpected));
  const paid = byPerson(
    summary.paidInvoices.filter((invoice) => isForPlace(invoice) && !(invoice.refundedTimestamp > 0)),
  );
  return users.map((user) => {
    const { userAccountId } = user;
    const unpaid: EventUser = {
      ...user,
      paid: undefined,
      paidInvoice: undefined,
      unPaidInvoice: undefined,
      status: undefined,
    };
    const invoice = paid.get(userAccountId);
    if (invoice) return { ...unpaid, paid: invoice.paidTimestamp, paidInvoice: invoice };

    const coming = collected.get(userAccountId);
    if (coming) {
      const status = isDeferredInvoice(coming) ? 'DEFERRED' : 'PENDING';
      return { ...unpaid, paid: coming.createdTimestamp, paidInvoice: coming, status };
    }

    const due = owed.get(userAccountId);
    return due ? { ...unpaid, paid: 0, paidInvoice: due, unPaidInvoice: due } : unpaid;
  });
}

const isForPlace = (invoice: Invoice) =>
  !isCredit(invoice) && invoice.invoiceProducts[0]?.stripeProductTypeId !== ProductType.Fine;

/** Parents pay for their children: each line says whom it is for. */
function byPerson(invoices: readonly Invoice[]): Map<number, Invoice> {
  return new Map(
    invoices.flatMap((invoice) => {
      const { stripeInvoiceItems: items = [], userAccountId: payer } = invoice;
      const people = items.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payer));
      return (people.length ? people : [payer]).map((id) => [id, invoice] as const);
    }),
  );
}

/** What somebody has said. Who has a ticket comes, without a word. */
export const answerIn = (
  { eventType }: Pick<EventFixture, 'eventType'>,
  user: Pick<EventUser, 'responseType' | 'answeredFor' | 'paid'>,
): ResponseType | undefined =>
  currentResponse(user) ?? (eventType !== 'Fixture' && user.paid ? 'Yes' : undefined);

/** Who has neither paid for a place nor been asked to. Unknown, and so false, before the invoices are there. */
export const lacksTicket = (event: EventFixture, { paid, unPaidInvoice }: EventUser): boolean =>
  event.eventType !== 'Fixture' &&
  sellsTickets(event) &&
  !!event.eventUsersData?.paymentData &&
  !paid &&
  !unPaidInvoice;
