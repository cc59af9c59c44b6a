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
import { team } from '../../contacts/record-access';
import { withThoseBelow } from '../../events/state';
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
  createMembersFilter,
  createReportFilter,
  createVisibilityFilter,
  visibleInvoicesFor,
} from './rights';

export const reportHandlers: Handlers<InvoicesMethods> = {
  invoiceReport: (filter, session) => ({
    stripeInvoices: visibleInvoicesFor(session)(findReportedInvoices(filter, session)),
  }),
  deferredCollections: (filter, session) => ({
    stripeInvoices: visibleInvoicesFor(session)(findReportedInvoices(filter, session)).filter(
      ({ deferred = 0 }) => deferred > 0,
    ),
  }),

  getOutstandingFees: ({ clubSeasonId }, session) => {
    const monthly = monthlyPaymentRules(session.world, session.club);
    const isTaken = (invoice: StoredInvoice) => !!monthly?.willTake(invoice);
    const standing = findReportedInvoices({ clubSeasonId }, session).filter(
      (invoice) => invoice.refundedTimestamp === -1,
    );
    const asked = standing.filter((invoice) => !isCredit(invoice));
    const open = asked.filter((invoice) => isOwed(invoice) && invoice.paymentDueTimestamp <= Date.now());
    const putOff = open.filter(
      (invoice) => !isTaken(invoice) && deferralStatus(invoice, session.clubRecord, false).isDeferred,
    );
    // Part payments count as paid, even if the rest was waived.
    const parts = standing.filter((invoice) => isCredit(invoice) && isPaymentReceived(invoice));
    return {
      due: totalCharged(open),
      paid: totalCharged([...asked.filter(isPaid), ...parts]),
      caughtByAutoPay: totalCharged(open.filter(isTaken)),
      caughtByDeferred: totalCharged(putOff),
    };
  },

  getMembershipInvoiceReport: allow('waiting', (filter, session) => {
    const { clubSeasonId, syncTimestamp = -1, userAccountIds } = filter;
    const isSeen = createMembersFilter(session);
    const isTheirs = createMemberFilter(userAccountIds);
    const isAsked = (invoice: StoredInvoice) =>
      matchesId(clubSeasonId, invoice.clubSeasonId) &&
      productTypeOf(invoice) === ProductType.Membership &&
      isTheirs(invoice) &&
      isSeen(invoice);
    const ledger = ledgerOf(session.world)(session.club);
    const found =
      syncTimestamp > 0 ? ledger.findChangedInvoices(syncTimestamp, isAsked) : ledger.findInvoices(isAsked);
    return { stripeInvoices: visibleInvoicesFor(session)(found) };
  }),

  getEventInvoiceSummary: ({ eventFixtureId: named }, session) => {
    const view = new EventView(session);
    const event = view.find(named);
    const { eventFixtureId } = event;
    // If the event is for a whole section, managers of one team only see what their own members owe.
    const isTold = createVisibilityFilter(session);
    const invoices = ledgerOf(session.world)(session.club).findInvoices(
      (invoice) =>
        invoice.eventFixtureId === eventFixtureId && isRequestOrPayment(invoice) && isTold(invoice),
    );
    // Refunded invoices are in this list, but don’t count as paid.
    const paid = invoices.filter(({ paidTimestamp }) => paidTimestamp > -1);
    const owing = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    const payers = (list: StoredInvoice[]) => [...new Set(list.map(({ userAccountId }) => userAccountId))];
    const asked = invoices.filter((invoice) => isPaidOrOwed(invoice) && !isSettledByCredit(invoice));
    const summary = {
      paidUserAccountIds: payers(paid.filter((invoice) => isPaid(invoice) && !isCredit(invoice))),
      paidInvoices: visibleInvoicesFor(session)(paid),
      owingUserAccountIds: payers(owing),
      owingInvoices: visibleInvoicesFor(session)(owing),
      totalInvoiced: totalCharged(asked),
      totalFinesInvoiced: totalCharged(asked.filter(isFine)),
      totalPending: totalCharged(owing.filter(isPaymentInProgress)),
      spacesTaken: countPlacesTakenAt(eventFixtureId, session),
    };
    return { eventFixtureId, summary: invoices.length || summary.spacesTaken ? [summary] : [] };
  },

  treasurerMatchFeeSummary: (filter, session) => {
    return {
      summary: createFeeSummaries(
        { ...filter, eventTypes: ['Fixture'] },
        session,
        createReportFilter(session),
      ),
    };
  },
  treasurerTicketSummary: ({ eventType, ...filter }, session) => {
    const isShown = createReportFilter(session);
    return {
      summary: createFeeSummaries({ ...filter, eventTypes: ticketEventTypes(eventType) }, session, isShown),
    };
  },
  managerMatchFeeSummary: (filter, session) => ({
    summary: createFeeSummaries(
      { ...openManagedTeams(filter, session), eventTypes: ['Fixture'] },
      session,
      createVisibilityFilter(session),
    ),
  }),
  managerTicketSummary: ({ eventType, ...filter }, session) => ({
    summary: createFeeSummaries(
      { ...openManagedTeams(filter, session), eventTypes: ticketEventTypes(eventType) },
      session,
      createVisibilityFilter(session),
    ),
  }),
};

const ticketEventTypes = (eventType?: EventType): EventType[] =>
  eventType ? [eventType] : ['Training', 'Social'];

function openManagedTeams(filter: Pick<FeeFilter, 'clubSeasonId' | 'contactLabelIds'>, session: Session) {
  const { contactLabelIds = [], clubSeasonId } = filter;
  const teams = contactLabelIds.map((id) => team(session, id, 'see').teamId);
  const isAllowed = teams.every((id) => canCollectForTeam(session, id));
  refuseUnless(isAllowed && teams.length, 'Only managers of the team can see this');
  return { contactLabelIds, clubSeasonId };
}

function findReportedInvoices(filter: WithUntrustedIds<InvoiceFilter>, session: Session): StoredInvoice[] {
  const isShown = createReportFilter(session);
  const isTheirs = createMemberFilter(filter.userAccountIds);
  const { clubSeasonId, startDate = -1, endDate = -1, stripeProductTypeIds: kinds = [] } = filter;
  const time =
    reportedTimes[filter.invoiceSearchField?.toUpperCase() ?? 'CREATED'] ?? reportedTimes['CREATED']!;
  return ledgerOf(session.world)(session.club).findInvoices((invoice) => {
    const at = time(invoice);
    return (
      isInRequestedSeason(clubSeasonId, invoice) &&
      (!filter.onlyOpen || invoice.paidTimestamp === -1) &&
      (!kinds.length || kinds.some((kind) => matchesId(kind, productTypeOf(invoice)))) &&
      isShown(invoice) &&
      isTheirs(invoice) &&
      at > 0 &&
      (startDate === -1 || at >= startDate) &&
      (endDate === -1 || at <= endDate)
    );
  });
}

/**
 * Returns a test for invoices that these members pay or that are for them. Without members, it accepts all invoices.
 */
function createMemberFilter(
  members: readonly UntrustedId[] | undefined,
): (invoice: StoredInvoice) => boolean {
  if (!members) return () => true;
  const isOne = matchesAnyId(members);
  return ({ userAccountId, stripeInvoiceItems }) =>
    isOne(userAccountId) || stripeInvoiceItems.some((item) => isOne(item.userAccountId));
}

const reportedTimes: Record<string, (invoice: StoredInvoice) => number> = {
  CREATED: ({ createdTimestamp }) => createdTimestamp,
  PAID: ({ paidTimestamp }) => paidTimestamp,
  DUE: ({ paymentDueTimestamp }) => paymentDueTimestamp,
};

/** Whether an invoice asks for money or documents a payment. Credits that only waive an amount don’t count. */
const isRequestOrPayment = (invoice: StoredInvoice) => !isCredit(invoice) || isPaymentReceived(invoice);

const isFine = (invoice: StoredInvoice) => productTypeOf(invoice) === ProductType.Fine;
const totalCharged = (invoices: StoredInvoice[]) => sumAmounts(invoices.map(chargedAmount));

interface FeeFilter {
  clubSeasonId: UntrustedId;
  contactLabelIds?: UntrustedId[];
  eventTypes: EventType[];
  startDate?: number;
  endDate?: number;
}

/** One row for each event and team with invoices, with the latest event first. */
function createFeeSummaries(
  filter: FeeFilter,
  session: Session,
  isShown: (invoice: StoredInvoice) => boolean = () => true,
): EventFeeSummary[] {
  const { clubSeasonId, contactLabelIds = [], eventTypes, startDate = -1, endDate = -1 } = filter;
  const teams = contactLabelIds.map((id) => team(session, id, 'see').teamId);
  const teamOf = createTeamFinder(session, new Set(withThoseBelow(session, teams)));
  const rows = new Map<string, { event: EventFixture; teamId: number; invoices: StoredInvoice[] }>();
  const found = ledgerOf(session.world)(session.club).findInvoices(
    (invoice) =>
      invoice.eventFixtureId > 0 &&
      isRequestOrPayment(invoice) &&
      isPaidOrOwed(invoice) &&
      isShown(invoice) &&
      isInRequestedSeason(clubSeasonId, invoice),
  );
  for (const invoice of found) {
    const event = invoice.invoiceEvent;
    if (!event || !eventTypes.includes(event.eventType)) continue;
    if ((startDate !== -1 && event.startDate < startDate) || (endDate !== -1 && event.startDate > endDate))
      continue;
    const teamId = teamOf(invoice, event);
    if (teamId === undefined) continue;
    const key = `${event.eventFixtureId} ${teamId}`;
    const row = rows.get(key) ?? { event, teamId, invoices: [] };
    row.invoices.push(invoice);
    rows.set(key, row);
  }
  const sold = soldPlacesByEvent(session);
  const monthly = monthlyPaymentRules(session.world, session.club);
  return [...rows.values()]
    .sort((a, b) => b.event.startDate - a.event.startDate)
    .map(({ event, teamId, invoices }) => {
      const spacesTaken = sold.get(event.eventFixtureId)?.takenCount ?? 0;
      return createFeeSummary({ ...event, spacesTaken }, teamId, invoices, session, monthly);
    });
}

/**
 * Returns a function that finds the team of an invoice for an event: the invited team on which the payer is. If a
 * section was invited and the report is about some of its teams, the invoice belongs to one of these.
 */
function createTeamFinder(session: Session, asked: ReadonlySet<number>) {
  const { world, club } = session;
  const below = new Map<number, ReadonlySet<number>>();
  const withinOf = (label: number) => {
    const known = below.get(label) ?? new Set(withThoseBelow(session, [label]));
    below.set(label, known);
    return known;
  };
  return ({ userAccountId }: StoredInvoice, { contactLabelIds }: EventFixture): number | undefined => {
    const teams = (world.membership(club, userAccountId)?.roles ?? []).map(({ teamId }) => teamId);
    const own =
      contactLabelIds.find((id) => teams.includes(id)) ??
      contactLabelIds.find((id) => teams.some((team) => withinOf(id).has(team))) ??
      contactLabelIds[0] ??
      0;
    if (!asked.size || asked.has(own)) return own;
    return teams.find((team) => asked.has(team) && contactLabelIds.some((id) => withinOf(id).has(team)));
  };
}

function createFeeSummary(
  event: EventFixture,
  teamId: number,
  invoices: StoredInvoice[],
  session: Session,
  monthly: MonthlyPaymentRules | undefined,
): EventFeeSummary {
  // Invoices that were settled by a credit reserve a place, but are neither paid nor owed.
  const asked = invoices.filter((invoice) => !isSettledByCredit(invoice));
  const fines = asked.filter(isFine);
  const paid = asked.filter(isPaymentReceived);
  const owing = asked.filter((invoice) => !isPaid(invoice));
  const isAuthed = (invoice: StoredInvoice) => isPaid(invoice) || isPaymentInProgress(invoice);
  const isOut = (invoice: StoredInvoice) => !isAuthed(invoice);
  const taken = (...types: StoredInvoice['paymentType'][]) =>
    totalCharged(paid.filter(({ paymentType }) => types.includes(paymentType)));
  return {
    event,
    contactLabel: {
      contactLabelId: teamId,
      name: session.world.teams.get(teamId)?.name ?? '',
      archiveSeasonId: 0,
    },
    currency: session.clubRecord.currency,
    totalInvoiced: totalCharged(asked),
    totalFinesInvoiced: totalCharged(fines),
    totalPaid: totalCharged(paid),
    totalAuthed: totalCharged(asked.filter(isAuthed)),
    totalUnAuthed: totalCharged(asked.filter(isOut)),
    totalOwing: totalCharged(owing),
    totalCashCollected: taken('CASH'),
    totalStripeCollected: taken('STRIPE', 'POS'),
    totalGoCardlessCollected: taken('GOCARDLESS'),
    totalBACSCollected: taken('BACS'),
    finesTotal: totalCharged(fines),
    finesAuthed: totalCharged(fines.filter(isAuthed)),
    finesUnAuthed: totalCharged(fines.filter(isOut)),
    spacesTaken: countTakenPlaces(invoices, session),
    // The treasurer can write to these people. Those whose bank is paying or whose monthly payment will take it need no
    // reminder.
    owingUserAccountIds: [
      ...new Set(owing.flatMap((one) => (isOut(one) && !monthly?.willTake(one) ? one.userAccountId : []))),
    ],
  };
}
