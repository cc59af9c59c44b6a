import { currentResponse, isDraftSelected, isSelected } from '@common/events';
import { isPaymentExpected } from '@common/invoices';
import type { EventFixture, EventUser, ResponseType } from '@common/wire/events';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { InviteSummary } from './invite-summary';
import { answerIn } from './invited';
import { isPlayer } from './invitee-lists';

/** Where an event stands. */
export interface AttendanceCounts {
  selected: number;
  invited: number;
  signedOut: number;
  attended: number;
  paid: number;
  going: number;
  /** Of a social with those who haven't answered: most never do. */
  maybe: number;
  notGoing: number;
  viewed: number;
  /** Places that are still sold; 0 when there are none, or any number. */
  left: number;
}

export type AttendanceCell = keyof AttendanceCounts;

export function countAttendance(
  event: EventFixture,
  { invited: known, missing }: InviteSummary,
): AttendanceCounts {
  const paid = paidPlaces(event);
  // Who isn't in the address book yet is invited all the same.
  const invited = [...known, ...missing];
  const answered = (answer: ResponseType) =>
    invited.filter((user) => currentResponse(user) === answer).length;
  const silent = invited.filter((user) => !answerIn(event, user)).length;
  const isMatch = event.eventType === 'Fixture';
  // Who drives a team to its match isn't one more to play, as its team sheet says, too.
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

/** The places that were paid for or are being collected. The server's own count holds until the invoices are known. */
export function paidPlaces({ eventUsersData, spacesTaken = 0 }: EventFixture): number {
  const summary: EventInvoiceSummary | undefined = eventUsersData?.paymentData;
  if (!summary) return Math.max(0, spacesTaken);
  // Members see their own invoices only, but how many places are gone.
  if (summary.spacesTaken !== undefined) return summary.spacesTaken;

  const places = (invoices: Invoice[]) =>
    invoices.reduce((sum, { stripeInvoiceItems }) => sum + stripeInvoiceItems.length, 0);
  const isKept = ({ refundedTimestamp }: Invoice) => !(refundedTimestamp > 0);
  return (
    places(summary.paidInvoices.filter(isKept)) + places(summary.owingInvoices.filter(isPaymentExpected))
  );
}

/**
 * What a row of counts shows of an event, in its order. Who doesn't manage it isn't told who has looked, nor who was
 * picked unless the team is shown: they would read that hardly anybody was.
 */
export function shownCells(
  {
    eventType,
    requiresPrepayment,
    publishOptions,
  }: Pick<EventFixture, 'eventType' | 'requiresPrepayment' | 'publishOptions'>,
  counts: AttendanceCounts,
  isAttendance: boolean,
  isTold = true,
): AttendanceCell[] {
  const { paid, left, signedOut } = counts;
  const when = (condition: unknown, ...cells: AttendanceCell[]) => (condition ? cells : []);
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
