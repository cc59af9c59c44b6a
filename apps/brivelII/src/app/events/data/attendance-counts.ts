import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import { isPaymentExpected } from '@common/invoices';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { InviteSummary } from './invite-summary';
import { answerOrTicket } from './invited';
import { isPlayer } from './invitee-lists';

/** How many people are invited to an event, are going, have paid and so on. */
export interface AttendanceCounts {
  selected: number;
  invited: number;
  signedOut: number;
  attended: number;
  paid: number;
  going: number;
  /** For a social, this includes people who haven't answered, because most never do. */
  maybe: number;
  notGoing: number;
  viewed: number;
  /** The places that are still for sale. 0 if there are none, or if places aren't limited. */
  left: number;
}

export type AttendanceCountName = keyof AttendanceCounts;

export function countAttendance(event: EventFixture, summary: InviteSummary): AttendanceCounts {
  // Invited people who aren't in the address book yet count, too.
  const invited = [...summary.invited, ...summary.missing];
  const countAnswers = (answer: ResponseType) =>
    invited.filter((user) => currentResponse(user) === answer).length;
  const unansweredCount = invited.filter((user) => !answerOrTicket(event, user)).length;
  const isMatch = event.eventType === 'Fixture';
  // Only players count as selected for a match, not helpers such as drivers. The team sheet does the same.
  const selectedCount = invited.filter((user) => isSelected(user) && (!isMatch || isPlayer(user))).length;
  const paidCount = paidPlaceCount(event);
  return {
    selected: selectedCount,
    invited: invited.length,
    signedOut: isMatch ? 0 : invited.filter(isDraftSelected).length,
    attended: isMatch ? 0 : selectedCount,
    paid: paidCount,
    going: countAnswers('Yes'),
    maybe: countAnswers('Maybe') + (event.eventType === 'Social' ? unansweredCount : 0),
    notGoing: countAnswers('No'),
    viewed: invited.filter(({ lastViewedDate = -1 }: EventUser) => lastViewedDate > 0).length,
    left: Math.max(0, (event.spacesAvailable ?? 0) - paidCount),
  };
}

/**
 * The number of places that were paid for, or whose payment is on its way. Until the invoices are loaded, this is the
 * server's own count.
 */
export function paidPlaceCount({ eventUsersData, spacesTaken = 0 }: EventFixture): number {
  const summary: EventInvoiceSummary | undefined = eventUsersData?.paymentData;
  if (!summary) return Math.max(0, spacesTaken);
  // Members see only their own invoices, but the server tells them how many places are taken.
  if (summary.spacesTaken !== undefined) return summary.spacesTaken;

  const countPlaces = (invoices: Invoice[]) =>
    invoices.reduce((sum, { stripeInvoiceItems }) => sum + stripeInvoiceItems.length, 0);
  const isRefunded = ({ refundedTimestamp }: Invoice) => refundedTimestamp > 0;
  const paidInvoices = summary.paidInvoices.filter((invoice) => !isRefunded(invoice));
  const expectedInvoices = summary.owingInvoices.filter(isPaymentExpected);
  return countPlaces(paidInvoices) + countPlaces(expectedInvoices);
}

/**
 * The counts to show for an event, in their order. Only managers see how many people have viewed it. Other members see
 * the number of selected players only if the team is visible to them.
 */
export function visibleCountNames(
  event: Pick<EventFixture, 'eventType' | 'requiresPrepayment' | 'publishOptions'>,
  counts: AttendanceCounts,
  { isAttendance, isManager = true }: { isAttendance: boolean; isManager?: boolean },
): AttendanceCountName[] {
  const seesTeam = isManager || !!event.publishOptions?.teamsheetVisible;
  const viewed = namesIf(isManager, 'viewed');
  if (event.eventType === 'Fixture') {
    return [...namesIf(seesTeam, 'selected'), 'going', 'maybe', 'notGoing', ...viewed, 'invited'];
  }
  if (event.eventType === 'Social') {
    return [counts.paid ? 'paid' : 'going', 'maybe', 'notGoing', ...viewed, 'invited'];
  }

  const needsPayment = counts.paid > 0 || !!event.requiresPrepayment;
  const showsAttended = isAttendance || (seesTeam && counts.attended > 0);
  return [
    ...namesIf(counts.signedOut > 0, 'signedOut'),
    ...namesIf(showsAttended, 'attended'),
    needsPayment ? 'paid' : 'going',
    ...namesIf(!event.requiresPrepayment, 'maybe'),
    ...namesIf(!needsPayment, 'notGoing'),
    ...namesIf(needsPayment && counts.left > 0, 'left'),
    ...viewed,
    ...namesIf(!showsAttended, 'invited'),
  ];
}

const namesIf = (condition: boolean, ...names: AttendanceCountName[]) => (condition ? names : []);
