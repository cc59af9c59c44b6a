import { canManageWithoutRole, currentResponse, sellsTickets } from '@common/events';
import {
  coveredMemberIds,
  coveredPeople,
  isCredit,
  isDeferredInvoice,
  isPaymentExpected,
} from '@common/invoices';
import { isDeletedMember, isWaiting, managerLabelIds } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, EventUsersData, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';

/**
 * Adds the invited people to an event, with their payments and the viewer's own place. If a person's place already says
 * whether they have paid, that is newer than the stored invoices.
 */
export function withInvited(event: EventFixture, users: EventUser[], viewerId: number): EventFixture {
  const storedData = event.eventUsersData;
  const paymentData = storedData?.paymentData;
  const usersWithPayments = paymentData
    ? withPayments(users, paymentData).map((user, index) => withLatestPayment(users[index], user))
    : users;
  const eventUsersData: EventUsersData = {
    ...storedData,
    data: withOtherSelections(usersWithPayments, storedData?.otherSelectionData),
    lastUpdated: Date.now(),
  };
  // If the viewer isn't in the list, they aren't invited any more.
  const eventUserStatus = users.find(({ userAccountId }) => userAccountId === viewerId) ?? null;
  return { ...event, eventUsersData, eventUserStatus };
}

/** Returns the received record if it disagrees with the stored invoices about the payment, because it is newer. */
function withLatestPayment(receivedUser: EventUser | undefined, userWithInvoices: EventUser): EventUser {
  if (receivedUser?.paid === undefined) return userWithInvoices;

  const hasPaid = !!receivedUser.paid;
  const hasPaidByInvoices = !!userWithInvoices.paid;
  return hasPaid === hasPaidByInvoices ? userWithInvoices : receivedUser;
}

/** Adds to each person the other events of that day for which they are selected, if these events were loaded. */
export function withOtherSelections(
  users: EventUser[],
  selectionsByUser: EventUsersData['otherSelectionData'],
): EventUser[] {
  if (!selectionsByUser) return users;
  return users.map((user) => ({
    ...user,
    otherSelections: selectionsByUser[user.userAccountId] ?? [],
  }));
}

/** Adds to the invited people of an event whether they have paid, according to its invoices. */
export function withInvoices(event: EventFixture, paymentData: EventInvoiceSummary): EventFixture {
  const updatedEvent = { ...event };
  const { eventUsersData, eventUserStatus } = event;
  if (eventUserStatus) {
    [updatedEvent.eventUserStatus] = withPayments([eventUserStatus], paymentData);
  }
  if (eventUsersData) {
    updatedEvent.eventUsersData = {
      ...eventUsersData,
      data: withPayments(eventUsersData.data, paymentData),
      paymentData,
      paymentDataLastUpdated: Date.now(),
    };
  }
  return updatedEvent;
}

/**
 * Returns the family members who are invited to the event. Until the invited people are loaded, returns the whole
 * family.
 */
export function invitedFamilyMembers<Person extends { userAccountId: number }>(
  family: readonly Person[],
  { eventUsersData, eventUserStatus }: Pick<EventFixture, 'eventUsersData' | 'eventUserStatus'>,
): Person[] {
  if (!eventUsersData) return [...family];

  const invitedIds = new Set(eventUsersData.data.map(({ userAccountId }) => userAccountId));
  if (eventUserStatus) {
    invitedIds.add(eventUserStatus.userAccountId);
  }
  return family.filter(({ userAccountId }) => invitedIds.has(userAccountId));
}

/**
 * Whether members can contact this person if the deadline for answers has passed: a manager of the event's teams, or
 * somebody with a role such as "Captain".
 */
export function isContactPerson(
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
  { roleInTeam = '', userType, contact }: Pick<EventUser, 'roleInTeam' | 'userType' | 'contact'>,
): boolean {
  const managedTeamIds = managerLabelIds(contact?.addressLabels);
  const managesTeamOfEvent = contactLabelIds.some((id) => managedTeamIds.has(id));
  const hasLeadingRole = /manager|captain|coach/i.test(`${roleInTeam} ${userType}`);
  return managesTeamOfEvent || hasLeadingRole;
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

/**
 * The people whom members can ask if no manager is invited: the managers of the team's section and the person who created
 * the event, or else the club's administrators.
 */
export function uninvitedManagers(
  event: EventFixture,
  members: readonly Contact[],
  labels: ReadonlyMap<number, ContactLabel>,
): EventUser[] {
  const managers = members.filter(
    (member) => !isDeletedMember(member) && !isWaiting(member) && canManageWithoutRole(event, member, labels),
  );
  const closeManagers = managers.filter(({ voucherAdministrator }) => !voucherAdministrator);
  return (closeManagers.length ? closeManagers : managers).map((contact) => ({
    ...newEventUser(event.eventFixtureId, contact.userAccountId),
    contact,
  }));
}

/** Replaces the record of the same person, or adds a new one at the end. */
export function replaceOrAddUser(users: readonly EventUser[], user: EventUser): EventUser[] {
  const isSamePerson = (other: EventUser) => other.userAccountId === user.userAccountId;
  if (!users.some(isSamePerson)) return [...users, user];
  return users.map((other) => (isSamePerson(other) ? user : other));
}

/** Copies all fields that have a value to the records of the same people. */
export function updateUsers(
  users: readonly EventUser[],
  changes: readonly Partial<EventUser>[],
): EventUser[] {
  const changesById = new Map(changes.map((change) => [change.userAccountId, change]));
  return users.map((user) => {
    const change = changesById.get(user.userAccountId);
    if (!change) return user;

    const fieldsWithValue = Object.entries(change).filter(([, value]) => value);
    return { ...user, ...Object.fromEntries(fieldsWithValue) };
  });
}

/**
 * Adds to each person whether they have paid for their place, and the invoice. Payments that are being collected count
 * as paid. Refunds and fines don't count.
 */
export function withPayments(users: readonly EventUser[], summary: EventInvoiceSummary): EventUser[] {
  const owingInvoices = summary.owingInvoices.filter(isPlacePayment);
  const paidInvoices = summary.paidInvoices.filter(
    (invoice) => isPlacePayment(invoice) && !(invoice.refundedTimestamp > 0),
  );
  const invoices: PlaceInvoices = {
    paid: invoicesByPerson(paidInvoices),
    beingCollected: invoicesByPerson(owingInvoices.filter(isPaymentExpected)),
    unpaid: invoicesByPerson(owingInvoices.filter((invoice) => !isPaymentExpected(invoice))),
  };
  return users.map((user) => ({
    ...withPayment(user, invoices),
    paidGuests: guestsPaidBy(user.userAccountId, paidInvoices),
  }));
}

function guestsPaidBy(payerId: number, paidInvoices: readonly Invoice[]): string[] {
  return paidInvoices
    .filter(({ userAccountId }) => userAccountId === payerId)
    .flatMap(coveredPeople)
    .flatMap(({ userAccountId, name }) => (userAccountId ? [] : name || []));
}

/** The invoices for places in an event, by the person who gets the place. */
interface PlaceInvoices {
  paid: ReadonlyMap<number, Invoice>;
  beingCollected: ReadonlyMap<number, Invoice>;
  unpaid: ReadonlyMap<number, Invoice>;
}

function withPayment(user: EventUser, invoices: PlaceInvoices): EventUser {
  const { userAccountId } = user;
  const userWithoutPayment: EventUser = {
    ...user,
    paid: undefined,
    paidInvoice: undefined,
    unPaidInvoice: undefined,
    status: undefined,
  };
  const paidInvoice = invoices.paid.get(userAccountId);
  if (paidInvoice) return { ...userWithoutPayment, paid: paidInvoice.paidTimestamp, paidInvoice };

  const collectedInvoice = invoices.beingCollected.get(userAccountId);
  if (collectedInvoice) {
    const paid = collectedInvoice.createdTimestamp;
    const status = isDeferredInvoice(collectedInvoice) ? 'DEFERRED' : 'PENDING';
    return { ...userWithoutPayment, paid, paidInvoice: collectedInvoice, status };
  }

  const unPaidInvoice = invoices.unpaid.get(userAccountId);
  if (!unPaidInvoice) return userWithoutPayment;
  return { ...userWithoutPayment, paid: 0, paidInvoice: unPaidInvoice, unPaidInvoice };
}

const isPlacePayment = (invoice: Invoice) => {
  const isFine = invoice.invoiceProducts[0]?.stripeProductTypeId === ProductType.Fine;
  return !isCredit(invoice) && !isFine;
};

/** The invoices by the people whom they are for, because parents also pay for their children. */
function invoicesByPerson(invoices: readonly Invoice[]): Map<number, Invoice> {
  const invoiceByPerson = new Map<number, Invoice>();
  for (const invoice of invoices) {
    for (const userAccountId of coveredMemberIds(invoice)) {
      invoiceByPerson.set(userAccountId, invoice);
    }
  }
  return invoiceByPerson;
}

/** A person's answer. If they have a ticket, they are coming, even without an answer. */
export function answerOrTicket(
  { eventType }: Pick<EventFixture, 'eventType'>,
  user: Pick<EventUser, 'responseType' | 'answeredFor' | 'paid'>,
): ResponseType | undefined {
  const answer = currentResponse(user);
  const hasTicket = eventType !== 'Fixture' && !!user.paid;
  return !answer && hasTicket ? 'Yes' : answer;
}

/** Whether somebody has neither paid for a place nor been charged. False until the invoices are loaded. */
export function lacksTicket(event: EventFixture, { paid, unPaidInvoice }: EventUser): boolean {
  const needsTicket = event.eventType !== 'Fixture' && sellsTickets(event);
  const areInvoicesLoaded = !!event.eventUsersData?.paymentData;
  return needsTicket && areInvoicesLoaded && !paid && !unPaidInvoice;
}
