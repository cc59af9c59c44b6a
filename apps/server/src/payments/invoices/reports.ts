import { deferralStatus } from '@common/auto-pay';
import {
  chargedAmount,
  isCredit,
  isOwed,
  isPaid,
  isPaymentInProgress,
  isPaymentReceived,
  isSettledByCredit,
} from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { EventFixture, EventType } from '@common/wire/events';
import type { EventFeeSummary, InvoiceFilter, InvoicesMethods } from '@common/wire/payments/invoices';
import { team as openTeam } from '../../contacts/record-access';
import { withTeamsBelow } from '../../contacts/records';
import { EventView } from '../../events/view';
import {
  allow,
  refuseUnless,
  type Handlers,
  type Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../../handlers';
import { matchesAnyId, matchesId } from '../../record-access';
import { monthlyPaymentRules, type MonthlyPaymentRules } from '../accounts/monthly-payment';
import { isInRequestedSeason } from '../record-access';
import { isPaidOrOwed, ledgerOf, productTypeOf, type StoredInvoice } from './ledger';
import { countPlacesTakenAt, countTakenPlaces, soldPlacesByEvent } from './places';
import {
  canCollectForTeam,
  createOwnMembersFilter,
  createTreasurerFilter,
  createVisibilityFilter,
  visibleInvoicesFor,
} from './rights';

type InvoiceTest = (invoice: StoredInvoice) => boolean;

export const reportHandlers: Handlers<InvoicesMethods> = {
  invoiceReport: (filter, session) => {
    const invoices = findReportedInvoices(filter, session);
    return { stripeInvoices: visibleInvoicesFor(session)(invoices) };
  },
  deferredCollections: (filter, session) => {
    const deferredInvoices = findReportedInvoices(filter, session).filter(({ deferred = 0 }) => deferred > 0);
    return { stripeInvoices: visibleInvoicesFor(session)(deferredInvoices) };
  },

  getOutstandingFees: ({ clubSeasonId }, session) => {
    const monthlyRules = monthlyPaymentRules(session.world, session.club);
    const isPaidMonthly = (invoice: StoredInvoice) => !!monthlyRules?.willTake(invoice);
    const isDeferred = (invoice: StoredInvoice) =>
      !isPaidMonthly(invoice) && deferralStatus(invoice, session.clubRecord, false).isDeferred;

    const invoicesAndCredits = findReportedInvoices({ clubSeasonId }, session).filter(
      ({ refundedTimestamp }) => refundedTimestamp === -1,
    );
    const invoices = invoicesAndCredits.filter((invoice) => !isCredit(invoice));
    const dueInvoices = invoices.filter(
      (invoice) => isOwed(invoice) && invoice.paymentDueTimestamp <= Date.now(),
    );
    // A part payment counts as paid, even if the club has waived the rest.
    const partPayments = invoicesAndCredits.filter(
      (invoice) => isCredit(invoice) && isPaymentReceived(invoice),
    );
    return {
      due: totalCharged(dueInvoices),
      paid: totalCharged([...invoices.filter(isPaid), ...partPayments]),
      caughtByAutoPay: totalCharged(dueInvoices.filter(isPaidMonthly)),
      caughtByDeferred: totalCharged(dueInvoices.filter(isDeferred)),
    };
  },

  getMembershipInvoiceReport: allow('waiting', (filter, session) => {
    const { clubSeasonId, syncTimestamp = -1, userAccountIds } = filter;
    const isVisible = createOwnMembersFilter(session);
    const isForRequestedMembers = createRequestedMembersFilter(userAccountIds);
    const isRequested = (invoice: StoredInvoice) =>
      matchesId(clubSeasonId, invoice.clubSeasonId) &&
      productTypeOf(invoice) === ProductType.Membership &&
      isForRequestedMembers(invoice) &&
      isVisible(invoice);
    const ledger = ledgerOf(session.world)(session.club);
    const wantsOnlyChanges = syncTimestamp > 0;
    const memberships = wantsOnlyChanges
      ? ledger.findChangedInvoices(syncTimestamp, isRequested)
      : ledger.findInvoices(isRequested);
    return { stripeInvoices: visibleInvoicesFor(session)(memberships) };
  }),

  getEventInvoiceSummary: (request, session) => {
    const { eventFixtureId } = new EventView(session).find(request.eventFixtureId);
    // Managers of one team only see what their own members owe, even if the event is for several teams.
    const isVisible = createVisibilityFilter(session);
    const invoices = ledgerOf(session.world)(session.club).findInvoices(
      (invoice) =>
        invoice.eventFixtureId === eventFixtureId && isRequestOrPayment(invoice) && isVisible(invoice),
    );
    const spacesTaken = countPlacesTakenAt(eventFixtureId, session);
    if (!invoices.length && !spacesTaken) return { eventFixtureId, summary: [] };

    return { eventFixtureId, summary: [{ ...summariseInvoices(invoices, session), spacesTaken }] };
  },

  treasurerMatchFeeSummary: (filter, session) => {
    const isVisible = createTreasurerFilter(session);
    const summary = createFeeSummaries({ ...filter, eventTypes: ['Fixture'] }, session, isVisible);
    return { summary };
  },
  treasurerTicketSummary: ({ eventType, ...filter }, session) => {
    const isVisible = createTreasurerFilter(session);
    const eventTypes = ticketEventTypes(eventType);
    return { summary: createFeeSummaries({ ...filter, eventTypes }, session, isVisible) };
  },
  managerMatchFeeSummary: ({ contactLabelIds, clubSeasonId }, session) => {
    refuseUnlessManager(contactLabelIds, session);
    const filter: FeeFilter = { contactLabelIds, clubSeasonId, eventTypes: ['Fixture'] };
    return { summary: createFeeSummaries(filter, session, createVisibilityFilter(session)) };
  },
  managerTicketSummary: ({ contactLabelIds, clubSeasonId, eventType }, session) => {
    refuseUnlessManager(contactLabelIds, session);
    const filter = { contactLabelIds, clubSeasonId, eventTypes: ticketEventTypes(eventType) };
    return { summary: createFeeSummaries(filter, session, createVisibilityFilter(session)) };
  },
};

/** The types of events in a ticket report: the requested type, or all types that sell tickets. */
const ticketEventTypes = (requestedType?: EventType): EventType[] =>
  requestedType ? [requestedType] : ['Training', 'Social'];

/** Refuses the request unless the person may collect money for all of these teams. */
function refuseUnlessManager(requestedTeamIds: readonly UntrustedId[] = [], session: Session): void {
  const teamIds = requestedTeamIds.map((id) => openTeam(session, id, 'see').teamId);
  const canCollect = teamIds.every((teamId) => canCollectForTeam(session, teamId));
  refuseUnless(canCollect && teamIds.length, 'Only managers of the team can see this');
}

/** What people still have to pay for an event, and what they have paid. */
function summariseInvoices(invoices: StoredInvoice[], session: Session) {
  const toVisibleInvoices = visibleInvoicesFor(session);
  // The report also lists refunded invoices, but they don’t count as paid in its totals.
  const paidOrRefundedInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp > -1);
  const unpaidInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
  const paidBills = paidOrRefundedInvoices.filter((invoice) => isPaid(invoice) && !isCredit(invoice));
  const chargedInvoices = invoices.filter((invoice) => isPaidOrOwed(invoice) && !isSettledByCredit(invoice));
  return {
    paidUserAccountIds: payerIdsOf(paidBills),
    paidInvoices: toVisibleInvoices(paidOrRefundedInvoices),
    owingUserAccountIds: payerIdsOf(unpaidInvoices),
    owingInvoices: toVisibleInvoices(unpaidInvoices),
    totalInvoiced: totalCharged(chargedInvoices),
    totalFinesInvoiced: totalCharged(chargedInvoices.filter(isFine)),
    totalPending: totalCharged(unpaidInvoices.filter(isPaymentInProgress)),
  };
}

const payerIdsOf = (invoices: readonly StoredInvoice[]): number[] => [
  ...new Set(invoices.map(({ userAccountId }) => userAccountId)),
];

function findReportedInvoices(filter: WithUntrustedIds<InvoiceFilter>, session: Session): StoredInvoice[] {
  const isVisible = createTreasurerFilter(session);
  const isForRequestedMembers = createRequestedMembersFilter(filter.userAccountIds);
  const { clubSeasonId, startDate = -1, endDate = -1, stripeProductTypeIds: types = [] } = filter;
  const hasRequestedType = (invoice: StoredInvoice) =>
    !types.length || types.some((type) => matchesId(type, productTypeOf(invoice)));
  const timeOf = createTimeReader(filter.invoiceSearchField);
  const isInPeriod = (invoice: StoredInvoice) => {
    const time = timeOf(invoice);
    const isAfterStart = startDate === -1 || time >= startDate;
    const isBeforeEnd = endDate === -1 || time <= endDate;
    return time > 0 && isAfterStart && isBeforeEnd;
  };
  const isOpenIfRequested = ({ paidTimestamp }: StoredInvoice) => !filter.onlyOpen || paidTimestamp === -1;
  return ledgerOf(session.world)(session.club).findInvoices(
    (invoice) =>
      isInRequestedSeason(clubSeasonId, invoice) &&
      isOpenIfRequested(invoice) &&
      hasRequestedType(invoice) &&
      isVisible(invoice) &&
      isForRequestedMembers(invoice) &&
      isInPeriod(invoice),
  );
}

/**
 * Returns a function that selects the invoices that these members pay, and those that others pay for them. Without a
 * list of members, it selects all invoices.
 */
function createRequestedMembersFilter(memberIds: readonly UntrustedId[] | undefined): InvoiceTest {
  if (!memberIds) return () => true;

  const isRequested = matchesAnyId(memberIds);
  return ({ userAccountId, stripeInvoiceItems }) =>
    isRequested(userAccountId) || stripeInvoiceItems.some((item) => isRequested(item.userAccountId));
}

/**
 * Returns a function that reads the date by which a report selects invoices: when an invoice was created, paid or due.
 */
function createTimeReader(searchField: string | undefined): (invoice: StoredInvoice) => number {
  switch (searchField?.toUpperCase()) {
    case 'PAID':
      return ({ paidTimestamp }) => paidTimestamp;
    case 'DUE':
      return ({ paymentDueTimestamp }) => paymentDueTimestamp;
    default:
      return ({ createdTimestamp }) => createdTimestamp;
  }
}

/** Whether an invoice is a bill or a part payment, and not a credit that only waives an amount. */
const isRequestOrPayment = (invoice: StoredInvoice) => !isCredit(invoice) || isPaymentReceived(invoice);

const isFine = (invoice: StoredInvoice) => productTypeOf(invoice) === ProductType.Fine;

const totalCharged = (invoices: StoredInvoice[]): number => sumAmounts(invoices.map(chargedAmount));

interface FeeFilter {
  clubSeasonId: UntrustedId;
  contactLabelIds?: UntrustedId[];
  eventTypes: EventType[];
  startDate?: number;
  endDate?: number;
}

/** The invoices for an event that belong to one team. */
interface TeamFees {
  event: EventFixture;
  teamId: number;
  invoices: StoredInvoice[];
}

/** Creates a summary for each event and team, with the latest event first. */
function createFeeSummaries(filter: FeeFilter, session: Session, isVisible: InvoiceTest): EventFeeSummary[] {
  const { clubSeasonId, contactLabelIds = [], eventTypes, startDate = -1, endDate = -1 } = filter;
  const requestedTeamIds = contactLabelIds.map((id) => openTeam(session, id, 'see').teamId);
  const findTeamId = createTeamFinder(session, new Set(withTeamsBelow(session, requestedTeamIds)));
  const isRequestedEvent = (event: EventFixture) =>
    eventTypes.includes(event.eventType) &&
    (startDate === -1 || event.startDate >= startDate) &&
    (endDate === -1 || event.startDate <= endDate);
  const invoices = ledgerOf(session.world)(session.club).findInvoices(
    (invoice) =>
      invoice.eventFixtureId > 0 &&
      isRequestOrPayment(invoice) &&
      isPaidOrOwed(invoice) &&
      isVisible(invoice) &&
      isInRequestedSeason(clubSeasonId, invoice),
  );

  const feesByEventAndTeam = new Map<string, TeamFees>();
  for (const invoice of invoices) {
    const event = invoice.invoiceEvent;
    if (!event || !isRequestedEvent(event)) continue;

    const teamId = findTeamId(invoice, event);
    if (teamId === undefined) continue;

    const key = `${event.eventFixtureId} ${teamId}`;
    const teamFees = feesByEventAndTeam.get(key) ?? { event, teamId, invoices: [] };
    teamFees.invoices.push(invoice);
    feesByEventAndTeam.set(key, teamFees);
  }

  const soldPlaces = soldPlacesByEvent(session);
  const monthlyRules = monthlyPaymentRules(session.world, session.club);
  const latestFirst = [...feesByEventAndTeam.values()].sort((a, b) => b.event.startDate - a.event.startDate);
  return latestFirst.map((teamFees) => {
    const { event } = teamFees;
    const spacesTaken = soldPlaces.get(event.eventFixtureId)?.takenCount ?? 0;
    return createFeeSummary({ ...teamFees, event: { ...event, spacesTaken } }, session, monthlyRules);
  });
}

/**
 * Returns a function that finds the team to which an event’s invoice belongs in the report. Usually, this is the
 * invited team of the payer.
 */
function createTeamFinder(session: Session, reportedTeamIds: ReadonlySet<number>) {
  const { world, club } = session;
  const isInSection = createSectionTest(session);
  return ({ userAccountId: payerId }: StoredInvoice, event: EventFixture): number | undefined => {
    // The ids of the invited teams or sections.
    const invitedIds = event.contactLabelIds;
    const payersTeamIds = (world.membership(club, payerId)?.roles ?? []).map(({ teamId }) => teamId);
    const payersInvitedId = findInvitedTeamOrSection(payersTeamIds, invitedIds, isInSection);
    const isReported = !reportedTeamIds.size || reportedTeamIds.has(payersInvitedId);
    if (isReported) return payersInvitedId;

    // If a whole section was invited, but the report is only about some of its teams, find the payer’s team among
    // these.
    return payersTeamIds.find((teamId) => {
      const isInInvitedSection = invitedIds.some((sectionId) => isInSection(teamId, sectionId));
      return reportedTeamIds.has(teamId) && isInInvitedSection;
    });
  };
}

type SectionTest = (teamId: number, sectionId: number) => boolean;

/** Returns a function that says whether a team belongs to a section. It finds the teams of each section only once. */
function createSectionTest(session: Session): SectionTest {
  const teamsBySection = new Map<number, ReadonlySet<number>>();
  return (teamId, sectionId) => {
    const teamIds = teamsBySection.get(sectionId) ?? new Set(withTeamsBelow(session, [sectionId]));
    teamsBySection.set(sectionId, teamIds);
    return teamIds.has(teamId);
  };
}

/** Finds the invited team or section to which a payer belongs. If there is none, takes the first invited one. */
function findInvitedTeamOrSection(
  payersTeamIds: readonly number[],
  invitedIds: readonly number[],
  isInSection: SectionTest,
): number {
  const invitedTeamId = invitedIds.find((invitedId) => payersTeamIds.includes(invitedId));
  if (invitedTeamId !== undefined) return invitedTeamId;

  const invitedSectionId = invitedIds.find((sectionId) =>
    payersTeamIds.some((teamId) => isInSection(teamId, sectionId)),
  );
  return invitedSectionId ?? invitedIds[0] ?? 0;
}

function createFeeSummary(
  { event, teamId, invoices }: TeamFees,
  session: Session,
  monthlyRules: MonthlyPaymentRules | undefined,
): EventFeeSummary {
  // Nobody has to pay an invoice that was settled with a credit, so the sums don’t contain it.
  const chargedInvoices = invoices.filter((invoice) => !isSettledByCredit(invoice));
  const fines = chargedInvoices.filter(isFine);
  const receivedPayments = chargedInvoices.filter(isPaymentReceived);
  const unpaidInvoices = chargedInvoices.filter((invoice) => !isPaid(invoice));
  const isPaidOrPending = (invoice: StoredInvoice) => isPaid(invoice) || isPaymentInProgress(invoice);
  const isNotPaidYet = (invoice: StoredInvoice) => !isPaidOrPending(invoice);
  const totalPaidBy = (...types: StoredInvoice['paymentType'][]) =>
    totalCharged(receivedPayments.filter(({ paymentType }) => types.includes(paymentType)));
  // The treasurer can remind members of these invoices. Payments that are on their way or will be taken monthly need no
  // reminder.
  const invoicesToRemindOf = unpaidInvoices.filter(
    (invoice) => isNotPaidYet(invoice) && !monthlyRules?.willTake(invoice),
  );
  return {
    event,
    contactLabel: {
      contactLabelId: teamId,
      name: session.world.teams.get(teamId)?.name ?? '',
      archiveSeasonId: 0,
    },
    currency: session.clubRecord.currency,
    totalInvoiced: totalCharged(chargedInvoices),
    totalFinesInvoiced: totalCharged(fines),
    totalPaid: totalCharged(receivedPayments),
    totalAuthed: totalCharged(chargedInvoices.filter(isPaidOrPending)),
    totalUnAuthed: totalCharged(chargedInvoices.filter(isNotPaidYet)),
    totalOwing: totalCharged(unpaidInvoices),
    totalCashCollected: totalPaidBy('CASH'),
    totalStripeCollected: totalPaidBy('STRIPE', 'POS'),
    totalGoCardlessCollected: totalPaidBy('GOCARDLESS'),
    totalBACSCollected: totalPaidBy('BACS'),
    finesTotal: totalCharged(fines),
    finesAuthed: totalCharged(fines.filter(isPaidOrPending)),
    finesUnAuthed: totalCharged(fines.filter(isNotPaidYet)),
    spacesTaken: countTakenPlaces(invoices, session),
    owingUserAccountIds: payerIdsOf(invoicesToRemindOf),
  };
}
