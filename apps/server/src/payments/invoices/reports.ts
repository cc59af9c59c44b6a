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
import { monthlyPayment, type MonthlyPayment } from '../accounts/monthly-payment';
import { isOfSeason } from '../record-access';
import { counts, kindOf, ledgerOf, type KeptInvoice } from './ledger';
import { placesIn, soldPlaces, spacesTaken } from './places';
import { billsFor, collectsFor, reportedTo, seenBy, toldTo } from './rights';

export const reportHandlers: Handlers<InvoicesMethods> = {
  invoiceReport: (filter, session) => ({ stripeInvoices: billsFor(session)(report(filter, session)) }),
  deferredCollections: (filter, session) => ({
    stripeInvoices: billsFor(session)(report(filter, session)).filter(({ deferred = 0 }) => deferred > 0),
  }),

  getOutstandingFees: ({ clubSeasonId }, session) => {
    const monthly = monthlyPayment(session.world, session.club);
    const isTaken = (invoice: KeptInvoice) => !!monthly?.takes(invoice);
    const standing = report({ clubSeasonId }, session).filter((invoice) => invoice.refundedTimestamp === -1);
    const asked = standing.filter((invoice) => !isCredit(invoice));
    const open = asked.filter((invoice) => isOwed(invoice) && invoice.paymentDueTimestamp <= Date.now());
    const putOff = open.filter(
      (invoice) => !isTaken(invoice) && deferralStatus(invoice, session.clubRecord, false).isDeferred,
    );
    // Part payments count as paid, even if the rest was waived.
    const parts = standing.filter((invoice) => isCredit(invoice) && isPaymentReceived(invoice));
    return {
      due: total(open),
      paid: total([...asked.filter(isPaid), ...parts]),
      caughtByAutoPay: total(open.filter(isTaken)),
      caughtByDeferred: total(putOff),
    };
  },

  getMembershipInvoiceReport: allow('waiting', (filter, session) => {
    const { clubSeasonId, syncTimestamp = -1, userAccountIds } = filter;
    const isSeen = seenBy(session);
    const isTheirs = isFor(userAccountIds);
    const isAsked = (invoice: KeptInvoice) =>
      matchesId(clubSeasonId, invoice.clubSeasonId) &&
      kindOf(invoice) === ProductType.Membership &&
      isTheirs(invoice) &&
      isSeen(invoice);
    const ledger = ledgerOf(session.world)(session.club);
    const found = syncTimestamp > 0 ? ledger.changedSince(syncTimestamp, isAsked) : ledger.live(isAsked);
    return { stripeInvoices: billsFor(session)(found) };
  }),

  getEventInvoiceSummary: ({ eventFixtureId: named }, session) => {
    const view = new EventView(session);
    const event = view.find(named);
    const { eventFixtureId } = event;
    // If the event is for a whole section, managers of one team only see what their own members owe.
    const isTold = toldTo(session);
    const invoices = ledgerOf(session.world)(session.club).live(
      (invoice) => invoice.eventFixtureId === eventFixtureId && isMoney(invoice) && isTold(invoice),
    );
    // Refunded invoices are in this list, but don’t count as paid.
    const paid = invoices.filter(({ paidTimestamp }) => paidTimestamp > -1);
    const owing = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    const payers = (list: KeptInvoice[]) => [...new Set(list.map(({ userAccountId }) => userAccountId))];
    const asked = invoices.filter((invoice) => counts(invoice) && !isSettledByCredit(invoice));
    const summary = {
      paidUserAccountIds: payers(paid.filter((invoice) => isPaid(invoice) && !isCredit(invoice))),
      paidInvoices: billsFor(session)(paid),
      owingUserAccountIds: payers(owing),
      owingInvoices: billsFor(session)(owing),
      totalInvoiced: total(asked),
      totalFinesInvoiced: total(asked.filter(isFine)),
      totalPending: total(owing.filter(isPaymentInProgress)),
      spacesTaken: spacesTaken(eventFixtureId, session),
    };
    return { eventFixtureId, summary: invoices.length || summary.spacesTaken ? [summary] : [] };
  },

  treasurerMatchFeeSummary: (filter, session) => {
    return { summary: feeRows({ ...filter, eventTypes: ['Fixture'] }, session, reportedTo(session)) };
  },
  treasurerTicketSummary: ({ eventType, ...filter }, session) => {
    const isShown = reportedTo(session);
    return { summary: feeRows({ ...filter, eventTypes: ticketed(eventType) }, session, isShown) };
  },
  managerMatchFeeSummary: (filter, session) => ({
    summary: feeRows({ ...managed(filter, session), eventTypes: ['Fixture'] }, session, toldTo(session)),
  }),
  managerTicketSummary: ({ eventType, ...filter }, session) => ({
    summary: feeRows(
      { ...managed(filter, session), eventTypes: ticketed(eventType) },
      session,
      toldTo(session),
    ),
  }),
};

const ticketed = (eventType?: EventType): EventType[] => (eventType ? [eventType] : ['Training', 'Social']);

function managed(filter: Pick<FeeFilter, 'clubSeasonId' | 'contactLabelIds'>, session: Session) {
  const { contactLabelIds = [], clubSeasonId } = filter;
  const teams = contactLabelIds.map((id) => team(session, id, 'see').teamId);
  const isAllowed = teams.every((id) => collectsFor(session, id));
  refuseUnless(isAllowed && teams.length, 'Only managers of the team can see this');
  return { contactLabelIds, clubSeasonId };
}

function report(filter: WithUntrustedIds<InvoiceFilter>, session: Session): KeptInvoice[] {
  const isShown = reportedTo(session);
  const isTheirs = isFor(filter.userAccountIds);
  const { clubSeasonId, startDate = -1, endDate = -1, stripeProductTypeIds: kinds = [] } = filter;
  const time = timeOf[filter.invoiceSearchField?.toUpperCase() ?? 'CREATED'] ?? timeOf['CREATED']!;
  return ledgerOf(session.world)(session.club).live((invoice) => {
    const at = time(invoice);
    return (
      isOfSeason(clubSeasonId, invoice) &&
      (!filter.onlyOpen || invoice.paidTimestamp === -1) &&
      (!kinds.length || kinds.some((kind) => matchesId(kind, kindOf(invoice)))) &&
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
function isFor(members: readonly UntrustedId[] | undefined): (invoice: KeptInvoice) => boolean {
  if (!members) return () => true;
  const isOne = matchesAnyId(members);
  return ({ userAccountId, stripeInvoiceItems }) =>
    isOne(userAccountId) || stripeInvoiceItems.some((item) => isOne(item.userAccountId));
}

const timeOf: Record<string, (invoice: KeptInvoice) => number> = {
  CREATED: ({ createdTimestamp }) => createdTimestamp,
  PAID: ({ paidTimestamp }) => paidTimestamp,
  DUE: ({ paymentDueTimestamp }) => paymentDueTimestamp,
};

/** Whether an invoice asks for money or documents a payment. Credits that only waive an amount don’t count. */
const isMoney = (invoice: KeptInvoice) => !isCredit(invoice) || isPaymentReceived(invoice);

const isFine = (invoice: KeptInvoice) => kindOf(invoice) === ProductType.Fine;
const total = (invoices: KeptInvoice[]) => sumAmounts(invoices.map(chargedAmount));

interface FeeFilter {
  clubSeasonId: UntrustedId;
  contactLabelIds?: UntrustedId[];
  eventTypes: EventType[];
  startDate?: number;
  endDate?: number;
}

/** One row for each event and team with invoices, with the latest event first. */
function feeRows(
  filter: FeeFilter,
  session: Session,
  isShown: (invoice: KeptInvoice) => boolean = () => true,
): EventFeeSummary[] {
  const { clubSeasonId, contactLabelIds = [], eventTypes, startDate = -1, endDate = -1 } = filter;
  const teams = contactLabelIds.map((id) => team(session, id, 'see').teamId);
  const teamOf = teamsFor(session, new Set(withThoseBelow(session, teams)));
  const rows = new Map<string, { event: EventFixture; teamId: number; invoices: KeptInvoice[] }>();
  const found = ledgerOf(session.world)(session.club).live(
    (invoice) =>
      invoice.eventFixtureId > 0 &&
      isMoney(invoice) &&
      counts(invoice) &&
      isShown(invoice) &&
      isOfSeason(clubSeasonId, invoice),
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
  const sold = soldPlaces(session);
  const monthly = monthlyPayment(session.world, session.club);
  return [...rows.values()]
    .sort((a, b) => b.event.startDate - a.event.startDate)
    .map(({ event, teamId, invoices }) => {
      const spacesTaken = sold.get(event.eventFixtureId)?.taken ?? 0;
      return feeRow({ ...event, spacesTaken }, teamId, invoices, session, monthly);
    });
}

/**
 * Returns a function that finds the team of an invoice for an event: the invited team on which the payer is. If a
 * section was invited and the report is about some of its teams, the invoice belongs to one of these.
 */
function teamsFor(session: Session, asked: ReadonlySet<number>) {
  const { world, club } = session;
  const below = new Map<number, ReadonlySet<number>>();
  const withinOf = (label: number) => {
    const known = below.get(label) ?? new Set(withThoseBelow(session, [label]));
    below.set(label, known);
    return known;
  };
  return ({ userAccountId }: KeptInvoice, { contactLabelIds }: EventFixture): number | undefined => {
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

function feeRow(
  event: EventFixture,
  teamId: number,
  invoices: KeptInvoice[],
  session: Session,
  monthly: MonthlyPayment | undefined,
): EventFeeSummary {
  // Invoices that were settled by a credit reserve a place, but are neither paid nor owed.
  const asked = invoices.filter((invoice) => !isSettledByCredit(invoice));
  const fines = asked.filter(isFine);
  const paid = asked.filter(isPaymentReceived);
  const owing = asked.filter((invoice) => !isPaid(invoice));
  const isAuthed = (invoice: KeptInvoice) => isPaid(invoice) || isPaymentInProgress(invoice);
  const isOut = (invoice: KeptInvoice) => !isAuthed(invoice);
  const taken = (...types: KeptInvoice['paymentType'][]) =>
    total(paid.filter(({ paymentType }) => types.includes(paymentType)));
  return {
    event,
    contactLabel: {
      contactLabelId: teamId,
      name: session.world.teams.get(teamId)?.name ?? '',
      archiveSeasonId: 0,
    },
    currency: session.clubRecord.currency,
    totalInvoiced: total(asked),
    totalFinesInvoiced: total(fines),
    totalPaid: total(paid),
    totalAuthed: total(asked.filter(isAuthed)),
    totalUnAuthed: total(asked.filter(isOut)),
    totalOwing: total(owing),
    totalCashCollected: taken('CASH'),
    totalStripeCollected: taken('STRIPE', 'POS'),
    totalGoCardlessCollected: taken('GOCARDLESS'),
    totalBACSCollected: taken('BACS'),
    finesTotal: total(fines),
    finesAuthed: total(fines.filter(isAuthed)),
    finesUnAuthed: total(fines.filter(isOut)),
    spacesTaken: placesIn(invoices, session),
    // The treasurer can write to these people. Those whose bank is paying or whose monthly payment will take it need no
    // reminder.
    owingUserAccountIds: [
      ...new Set(owing.flatMap((one) => (isOut(one) && !monthly?.takes(one) ? one.userAccountId : []))),
    ],
  };
}
