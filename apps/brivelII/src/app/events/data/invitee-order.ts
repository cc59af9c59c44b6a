import { cmpStringsWithNumbers } from '@app/contacts/data/natural-order';
import type { EventUser } from '@common/wire/events';

/** An invited person in a list. */
export interface InviteeRow {
  /** A word such as "selected", "available" or "unknown". Its first letters decide the order. */
  eventStatus: string;
  eventUser: EventUser;
  /** The answer of somebody in the team, in the same words. */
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

/** Later than any payment. */
const NEVER = '9999999999999';
const SHOWN_ROLES = ['Player', 'Captain', 'Manager'];

/** Sorts by status, role in the event, players first, and name. */
export function sortListData(a: InviteeRow, b: InviteeRow): number {
  return key(a).localeCompare(key(b));
}

/** Sorts in the same way, but people who answered earlier come before the others. */
export function sortListDataResponse(a: InviteeRow, b: InviteeRow): number {
  const since = ({ eventUser }: InviteeRow) => String(eventUser.respondedDate ?? 0);
  return cmpStringsWithNumbers(key(a, since(a)), key(b, since(b)));
}

/** Sorts in the same way, but people who paid earlier come before the others, and those who haven't paid come last. */
export function sortListDataPaidResponse(a: InviteeRow, b: InviteeRow): number {
  const since = ({ eventUser }: InviteeRow) => (eventUser.paid ? String(eventUser.paid) : NEVER);
  return cmpStringsWithNumbers(key(a, since(a)), key(b, since(b)));
}

const orders = {
  statusName: sortListData,
  statusResponse: sortListDataResponse,
  statusPaid: sortListDataPaidResponse,
};

export function sortInvitees<Row extends InviteeRow>(rows: readonly Row[], choice: SortChoice): Row[] {
  return [...rows].sort(orders[choice]);
}

/** Puts people in the team first, then those who could be selected. */
export function sortSelectionManagerData<Row extends SelectionRow>(
  rows: readonly Row[],
  choice: SortChoice = 'statusName',
): Row[] {
  const order = orders[choice];
  return [...rows].sort((a, b) => a.listOrder - b.listOrder || order(a, b));
}

function key({ eventStatus, eventUser }: InviteeRow, since = ''): string {
  const { contact, player, roleInTeam = '' } = eventUser;
  if (!contact?.lastName) return `${eventStatus}zzz`;
  const isPlayer = player || roleInTeam.includes('Player');
  const role = rolePart(eventUser);
  return `${eventStatus.slice(0, 3)}${role}${isPlayer ? 'fal' : 'tru'}${since}${contact.lastName.toLowerCase()}`;
}

function rolePart({ userType, userTypeClean, roleInTeamClean, roleInTeam = '' }: EventUser): string {
  if (userTypeClean) return userTypeClean.slice(0, 3);
  // `roleInTeam` is translated if somebody has a role for this event, so use `userType`.
  const part = userType && userType.charAt(0).toUpperCase() + userType.slice(1);
  const role = roleInTeamClean ?? (part || roleInTeam);
  const isShown = SHOWN_ROLES.some((shown) => role.includes(shown)) && !/nonPlayer/i.test(role);
  return isShown && !role.startsWith('Guardian') ? role.slice(0, 3) : 'zzz';
}
