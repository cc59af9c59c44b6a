import { cmpStringsWithNumbers } from '@app/contacts/data/natural-order';
import type { EventUser } from '@common/wire/events';

/** An invited person as the screens list them. */
export interface InviteeRow {
  /** "selected", "available", "unknown" and the like. Its first letters decide the order. */
  eventStatus: string;
  eventUser: EventUser;
  /** The answer of who is in the team, in the same words. */
  availableStatus?: string;
}

/** Rows of a team that is being picked. */
export interface SelectionRow extends InviteeRow {
  /** 0 for who is in the team, then by answer. */
  listOrder: number;
}

export type SortChoice = 'statusName' | 'statusResponse' | 'statusPaid';

/** Later than any payment. */
const NEVER = '9999999999999';
const SHOWN_ROLES = ['Player', 'Captain', 'Manager'];

/** By status, part in the event, players first, and name. */
export function sortListData(a: InviteeRow, b: InviteeRow): number {
  return key(a).localeCompare(key(b));
}

/** The same, but the first who answered before the others. */
export function sortListDataResponse(a: InviteeRow, b: InviteeRow): number {
  const since = ({ eventUser }: InviteeRow) => String(eventUser.respondedDate ?? 0);
  return cmpStringsWithNumbers(key(a, since(a)), key(b, since(b)));
}

/** The same, but the first who paid before the others, and who owes at the end. */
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

/** Who is in the team, then who could be. */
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
  // What somebody does in this event is written in the reader's language.
  const part = userType && userType.charAt(0).toUpperCase() + userType.slice(1);
  const role = roleInTeamClean ?? (part || roleInTeam);
  const isShown = SHOWN_ROLES.some((shown) => role.includes(shown)) && !/nonPlayer/i.test(role);
  return isShown && !role.startsWith('Guardian') ? role.slice(0, 3) : 'zzz';
}
