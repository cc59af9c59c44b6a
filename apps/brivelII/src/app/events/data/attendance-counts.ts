import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import { isPaymentExpected } from '@common/invoices';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { InviteSummary } from './invite-summary';
import { answerIn } from './invited';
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

export function countAttendance(
  event: EventFixture,
  { invited: known, missing }: InviteSummary,
): AttendanceCounts {
  const paid = paidPlaceCount(event);
  // Invited people who aren't in the address book yet count, too.
  const invited = [...known, ...missing];
  const answered = (answer: ResponseType) =>
    invited.filter((user) => currentResponse(user) === answer).length;
  const silent = invited.filter((user) => !answerIn(event, user)).length;
  const isMatch = event.eventType === 'Fixture';
  // Only players count as selected for a match, not helpers such as drivers. The team sheet does the same.
  const selected = invited.filter((user) => isSelected(user) && (!isMatch || isPlayer(user))).length;
  return {
    selected,
    invited: invited.length,
    signedOut: isMatch ? 0 : invited.filter(isDraftSelected).length,
    attended: isMatch ? 0 : selected,
    paid,
    going: answered('Yes'),
    maybe: answered('Maybe') + (event.eventType === 'Social' ? silent : 0),
    notGoing: answered('No'),
    viewed: invited.filter(({ lastViewedDate = -1 }: EventUser) => lastViewedDate > 0).length,
    left: Math.max(0, (event.spacesAvailable ?? 0) - paid),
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

  const places = (invoices: Invoice[]) =>
    invoices.reduce((sum, { stripeInvoiceItems }) => sum + stripeInvoiceItems.length, 0);
  const isKept = ({ refundedTimestamp }: Invoice) => !(refundedTimestamp > 0);
  return (
    places(summary.paidInvoices.filter(isKept)) + places(summary.owingInvoices.filter(isPaymentExpected))
  );
}

/**
 * The counts to show for an event, in their order. Only managers see who has viewed it. Other members see the number of
 * selected players only if the team is visible to them.
 */
export function visibleCounts(
  {
    eventType,
    requiresPrepayment,
    publishOptions,
  }: Pick<EventFixture, 'eventType' | 'requiresPrepayment' | 'publishOptions'>,
  counts: AttendanceCounts,
  isAttendance: boolean,
  isTold = true,
): AttendanceCountName[] {
  const { paid, left, signedOut } = counts;
  const when = (condition: unknown, ...cells: AttendanceCountName[]) => (condition ? cells : []);
  const knowsTeam = isTold || publishOptions?.teamsheetVisible;
  const viewed = when(isTold, 'viewed');
  if (eventType === 'Fixture') {
    return [...when(knowsTeam, 'selected'), 'going', 'maybe', 'notGoing', ...viewed, 'invited'];
  }
  if (eventType === 'Social') {
    return [...when(paid, 'paid'), ...when(!paid, 'going'), 'maybe', 'notGoing', ...viewed, 'invited'];
  }

  const byAnswer = !paid && !requiresPrepayment;
  const registers = (knowsTeam && counts.attended > 0) || isAttendance;
  return [
    ...when(signedOut, 'signedOut'),
    ...when(registers, 'attended'),
    ...when(paid || requiresPrepayment, 'paid'),
    ...when(byAnswer, 'going'),
    ...when(!requiresPrepayment, 'maybe'),
    ...when(byAnswer, 'notGoing'),
    ...when((paid || requiresPrepayment) && left, 'left'),
    ...viewed,
    ...when(!registers, 'invited'),
  ];
}
