import { currentResponse, sellsTickets } from '@common/events';
import { isCredit, isDeferredInvoice, isPaymentExpected } from '@common/invoices';
import { managerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import type { EventFixture, EventUser, EventUsersData, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';

/**
 * Adds the invited people to an event, with their payments and the viewer's own place. If a person's place already says
 * whether they have paid, that is newer than the stored invoices.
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
  // Somebody who has left the team isn't invited any more.
  const own = users.find(({ userAccountId }) => userAccountId === viewerId) ?? null;
  return { ...event, eventUsersData, eventUserStatus: own };
}

/** Adds to each person the other events of that day for which they are selected, if these events were loaded. */
export function withOtherSelections(
  users: EventUser[],
  texts: EventUsersData['otherSelectionData'],
): EventUser[] {
  return texts ? users.map((user) => ({ ...user, otherSelections: texts[user.userAccountId] ?? [] })) : users;
}

/** Adds to the invited people of an event whether they have paid, according to its invoices. */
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

/**
 * Returns the family members who are invited to the event. Until the invited people are loaded, returns the whole
 * family.
 */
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

/**
 * Whether members can contact this person if the deadline for answers has passed: a manager of the event's teams, or
 * somebody with a role such as "Captain".
 */
export function isContactPerson(
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
  { roleInTeam = '', userType, contact }: Pick<EventUser, 'roleInTeam' | 'userType' | 'contact'>,
): boolean {
  const managed = managerLabelIds(contact?.addressLabels);
  const isManager = contactLabelIds.some((id) => managed.has(id));
  return isManager || /manager|captain|coach/i.test(`${roleInTeam} ${userType}`);
}

/** A preliminary place for somebody whom the server hasn't invited yet. */
export const newEventUser = (eventFixtureId: number, userAccountId: number): EventUser => ({
  eventUserId: 0,
  eventFixtureId,
  userAccountId,
  responseType: null,
  selected: -1,
  draftSelection: -1,
  player: true,
});

/** Replaces the record of the same person, or adds a new one at the end. */
export function replaceOrAddUser(users: readonly EventUser[], user: EventUser): EventUser[] {
  const isSame = (other: EventUser) => other.userAccountId === user.userAccountId;
  return users.some(isSame) ? users.map((other) => (isSame(other) ? user : other)) : [...users, user];
}

/** Copies all fields that have a value to the records of the same people. */
export function updateUsers(
  users: readonly EventUser[],
  changes: readonly Partial<EventUser>[],
): EventUser[] {
  const byId = new Map(changes.map((change) => [change.userAccountId, change]));
  return users.map((user) => {
    const change = byId.get(user.userAccountId);
    return change
      ? { ...user, ...Object.fromEntries(Object.entries(change).filter(([, value]) => value)) }
      : user;
  });
}

/**
 * Adds to each person whether they have paid for their place, and the invoice. Payments that are being collected count
 * as paid. Refunds and fines don't count.
 */
export function withPayments(users: readonly EventUser[], summary: EventInvoiceSummary): EventUser[] {
  const owing = summary.owingInvoices.filter(isPlacePayment);
  const owed = invoicesByPerson(owing.filter((invoice) => !isPaymentExpected(invoice)));
  const collected = invoicesByPerson(owing.filter(isPaymentExpected));
  const paid = invoicesByPerson(
    summary.paidInvoices.filter((invoice) => isPlacePayment(invoice) && !(invoice.refundedTimestamp > 0)),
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

const isPlacePayment = (invoice: Invoice) =>
  !isCredit(invoice) && invoice.invoiceProducts[0]?.stripeProductTypeId !== ProductType.Fine;

/** The invoices by the people whom they are for, because parents also pay for their children. */
function invoicesByPerson(invoices: readonly Invoice[]): Map<number, Invoice> {
  return new Map(
    invoices.flatMap((invoice) => {
      const { stripeInvoiceItems: items = [], userAccountId: payer } = invoice;
      const people = items.map(({ userAccountId }) => (userAccountId > 0 ? userAccountId : payer));
      return (people.length ? people : [payer]).map((id) => [id, invoice] as const);
    }),
  );
}

/** A person's answer. If they have a ticket, they are coming, even without an answer. */
export const answerOrTicket = (
  { eventType }: Pick<EventFixture, 'eventType'>,
  user: Pick<EventUser, 'responseType' | 'answeredFor' | 'paid'>,
): ResponseType | undefined =>
  currentResponse(user) ?? (eventType !== 'Fixture' && user.paid ? 'Yes' : undefined);

/** Whether somebody has neither paid for a place nor been charged. False until the invoices are loaded. */
export const lacksTicket = (event: EventFixture, { paid, unPaidInvoice }: EventUser): boolean =>
  event.eventType !== 'Fixture' &&
  sellsTickets(event) &&
  !!event.eventUsersData?.paymentData &&
  !paid &&
  !unPaidInvoice;
