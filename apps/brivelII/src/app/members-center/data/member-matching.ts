import { normaliseForSearch } from '@app/shared/data/search-text';
import { isDeletedMember, isInCurrentSeason, isLive, isWaiting } from '@common/members';
import type { ClubData, Contact, ContactLabel } from '@common/wire/contacts';

/** A player of the club on the website Play-Cricket. */
export interface PlayCricketPlayer {
  name: string;
  member_id: number;
}

/** A row of the imported list: a name and a number, and the member who was found for this name. */
export interface MatchRow {
  id: number;
  name: string;
  firstName: string;
  lastName: string;
  number: string;
  expiry: string;
  member?: Contact;
  /** True if the member already has this number. */
  alreadyMatched?: boolean;
  /** True if the imported list has a new expiry date for the member's number. */
  isRenewed?: boolean;
}

const createMatchRow = (id: number, name: string, number: string, expiry = ''): MatchRow => {
  const [first = '', ...others] = name.trim().split(/\s+/);
  return { id, name: name.trim(), firstName: first, lastName: others.join(' '), number, expiry };
};

export const createPlayerRows = (players: readonly PlayCricketPlayer[]): MatchRow[] =>
  players.map(({ name, member_id }, id) => createMatchRow(id, name, String(member_id)));

/** Converts the rows of a spreadsheet. Rows without a number are left out. */
export const createMembershipRows = (rows: readonly string[][]): MatchRow[] =>
  rows.flatMap(([name = '', number = '', expiry = ''], id) =>
    number.trim() ? createMatchRow(id, name, number, expiry) : [],
  );

/** The first line with an invalid number. Lines are counted from 1. */
export function findInvalidNumber(rows: readonly string[][]): { line: number; value: string } | undefined {
  const at = rows.findIndex(([, number = '']) => Number.isNaN(Number(number)));
  return at < 0 ? undefined : { line: at + 1, value: rows[at]?.[1] ?? '' };
}

/** The members who can get a number. They need a role in this season, and for Play-Cricket they have to be players. */
export function membersToMatch(
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  forMemNum: boolean,
): Contact[] {
  const current = new Set(
    labels
      .filter((label) => isLive(label) && isInCurrentSeason(label))
      .map(({ contactLabelId }) => contactLabelId),
  );
  return members.filter((member) => {
    const isPlaced = member.addressLabels.some(
      (place) => isLive(place) && current.has(place.contactLabelId) && (forMemNum || place.clubRole.isPlayer),
    );
    return !isDeletedMember(member) && !isWaiting(member) && isPlaced;
  });
}

export function storedNumberOf({ address }: Contact, forMemNum: boolean): string {
  const { clubMembership, playCricket } = address.clubData ?? {};
  const stored = forMemNum ? clubMembership?.number : playCricket?.memberId;
  return stored === undefined || Number(stored) === -1 ? '' : String(stored);
}

/**
 * Finds the member for each row: first by the number that they already have, and then by name. Each member is used only
 * once.
 */
export function matchNames(
  rows: readonly MatchRow[],
  candidates: readonly Contact[],
  forMemNum: boolean,
): MatchRow[] {
  const free = new Set(candidates);
  const take = (fits: (member: Contact) => boolean) => {
    for (const member of free) {
      if (!fits(member)) continue;
      free.delete(member);
      return member;
    }
    return undefined;
  };
  const isOwner = (row: MatchRow) => (member: Contact) => storedNumberOf(member, forMemNum) === row.number;
  const owners = new Map<MatchRow, Contact | undefined>();
  // Several members of a family can have the same number. So it is first assigned to the member who also has the same
  // name.
  for (const row of rows) {
    owners.set(
      row,
      take((one) => isOwner(row)(one) && isSameName(one, row)),
    );
  }
  for (const row of rows) {
    owners.set(row, owners.get(row) ?? take(isOwner(row)));
  }
  return rows
    .map((row): MatchRow => {
      const owner = owners.get(row);
      if (owner) return { ...row, member: owner, alreadyMatched: true, isRenewed: isRenewed(row, owner) };
      return { ...row, member: row.firstName ? take((member) => isSameName(member, row)) : undefined };
    })
    .sort(sortByAttentionFirst);
}

const isRenewed = ({ expiry }: MatchRow, { address }: Contact) =>
  !!expiry.trim() && expiry !== address.clubData?.clubMembership?.expiry;

const nameStart = (name: string) => normaliseForSearch(name.trim()).slice(0, 3);

function isSameName(
  { firstName, lastName }: Contact,
  { firstName: first, lastName: last }: MatchRow,
): boolean {
  const isSameLast = normaliseForSearch(lastName.trim()) === normaliseForSearch(last.trim());
  return isSameLast && nameStart(firstName) === nameStart(first);
}

/**
 * Sorts the rows: first those without a member, then those that somebody has to check, and finally those that are
 * already correct.
 */
export function sortByAttentionFirst(a: MatchRow, b: MatchRow): number {
  const rank = ({ member, alreadyMatched, isRenewed: renewed }: MatchRow) =>
    alreadyMatched && !renewed ? 2 : member ? 1 : 0;
  return rank(a) - rank(b) || a.lastName.localeCompare(b.lastName);
}

/** Adds the number from the row to the member's other club data. Without a row, it removes the number. */
export function clubDataWithNumber(
  clubData: ClubData | undefined,
  forMemNum: boolean,
  row?: MatchRow,
): ClubData {
  if (!forMemNum) {
    const playCricket = { ...clubData?.playCricket, memberId: row ? Number(row.number) : -1 };
    return { ...clubData, playCricket };
  }
  return {
    ...clubData,
    clubMembership: { ...clubData?.clubMembership, number: row?.number ?? -1, expiry: row?.expiry || -1 },
  };
}
