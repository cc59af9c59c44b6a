import { cmpStringsWithNumbers } from '@app/contacts/data/natural-order';
import type { EventUser } from '@common/wire/events';

/** An invited person in a list. */
export interface InviteeRow {
  /** A word such as "selected", "available" or "unknown". Its first letters decide the order. */
  eventStatus: string;
  eventUser: EventUser;
  /** The answer of somebody who is already selected, in the same words as `eventStatus`. */
  availableStatus?: string;
}

/** A row in the list from which a team is selected. */
export interface SelectionRow extends InviteeRow {
  /**
   * The person's position in the list: 0 for people in the team, and a higher number for the others, by their answer.
   */
  listOrder: number;
}

export type SortChoice = 'statusName' | 'statusResponse' | 'statusPaid';

/** Sorts people who haven't paid behind all others. */
const TIME_IF_UNPAID = '9999999999999';
const ROLES_LISTED_FIRST = ['Player', 'Captain', 'Manager'];

/** Sorts by status, role in the event, players first, and name. */
export function sortListData(a: InviteeRow, b: InviteeRow): number {
  return sortKey(a).localeCompare(sortKey(b));
}

/** Sorts like `sortListData`, but people with the same status and role by the time of their answer. */
export function sortListDataResponse(a: InviteeRow, b: InviteeRow): number {
  const answerTime = ({ eventUser }: InviteeRow) => String(eventUser.respondedDate ?? 0);
  return cmpStringsWithNumbers(sortKey(a, answerTime(a)), sortKey(b, answerTime(b)));
}

/** Sorts like `sortListData`, but people with the same status and role by the time of their payment. */
export function sortListDataPaidResponse(a: InviteeRow, b: InviteeRow): number {
  const paymentTime = ({ eventUser }: InviteeRow) =>
    eventUser.paid ? String(eventUser.paid) : TIME_IF_UNPAID;
  return cmpStringsWithNumbers(sortKey(a, paymentTime(a)), sortKey(b, paymentTime(b)));
}

const comparators = {
  statusName: sortListData,
  statusResponse: sortListDataResponse,
  statusPaid: sortListDataPaidResponse,
};

export function sortInvitees<Row extends InviteeRow>(rows: readonly Row[], choice: SortChoice): Row[] {
  return [...rows].sort(comparators[choice]);
}

/** Puts people in the team first, then those who could be selected. */
export function sortSelectionManagerData<Row extends SelectionRow>(
  rows: readonly Row[],
  choice: SortChoice = 'statusName',
): Row[] {
  const compareRows = comparators[choice];
  return [...rows].sort((a, b) => a.listOrder - b.listOrder || compareRows(a, b));
}

function sortKey({ eventStatus, eventUser }: InviteeRow, time = ''): string {
  const { contact, player, roleInTeam = '' } = eventUser;
  if (!contact?.lastName) return eventStatus + SORTED_LAST;

  const statusKey = eventStatus.slice(0, 3);
  const isPlayer = player || roleInTeam.includes('Player');
  const playerKey = isPlayer ? PLAYERS_FIRST : OTHERS_SECOND;
  return statusKey + roleSortKey(eventUser) + playerKey + time + contact.lastName.toLowerCase();
}

// These texts only decide the order: "fal" comes before "tru", and "zzz" after any role.
const PLAYERS_FIRST = 'fal';
const OTHERS_SECOND = 'tru';
const SORTED_LAST = 'zzz';

function roleSortKey({ userType, userTypeClean, roleInTeamClean, roleInTeam = '' }: EventUser): string {
  if (userTypeClean) return userTypeClean.slice(0, 3);

  // If somebody has a role for this event only, `roleInTeam` contains its translation, so read `userType`.
  const roleInEvent = userType && userType.charAt(0).toUpperCase() + userType.slice(1);
  const role = roleInTeamClean ?? (roleInEvent || roleInTeam);
  const isExcluded = /nonPlayer/i.test(role) || role.startsWith('Guardian');
  const isListedFirst = !isExcluded && ROLES_LISTED_FIRST.some((name) => role.includes(name));
  return isListedFirst ? role.slice(0, 3) : SORTED_LAST;
}
