import { normaliseForSearch } from '@app/shared/data/search-text';
import { isDeletedMember, isInCurrentSeason, isLive, isWaiting } from '@common/members';
import type { ClubData, Contact, ContactLabel } from '@common/wire/contacts';

/** A player in the list of Play-Cricket. */
export interface PlayCricketPlayer {
  name: string;
  member_id: number;
}

/** A name from the imported list, with its number and the member who was found for it. */
export interface MatchRow {
  id: number;
  name: string;
  first: string;
  last: string;
  number: string;
  expiry: string;
  member?: Contact;
  /** The member already has this number. */
  alreadyMatched?: boolean;
  /** The number has a new expiry date. */
  isRenewed?: boolean;
}

const nameRow = (id: number, name: string, number: string, expiry = ''): MatchRow => {
  const [first = '', ...others] = name.trim().split(/\s+/);
  return { id, name: name.trim(), first, last: others.join(' '), number, expiry };
};

export const playerRows = (players: readonly PlayCricketPlayer[]): MatchRow[] =>
  players.map(({ name, member_id }, id) => nameRow(id, name, String(member_id)));

/** Converts the rows of a spreadsheet. Rows without a number are left out. */
export const numberRows = (rows: readonly string[][]): MatchRow[] =>
  rows.flatMap(([name = '', number = '', expiry = ''], id) =>
    number.trim() ? nameRow(id, name, number, expiry) : [],
  );

/** The first line with an invalid number. Lines are counted from 1. */
export function faultyLine(rows: readonly string[][]): { line: number; value: string } | undefined {
  const at = rows.findIndex(([, number = '']) => Number.isNaN(Number(number)));
  return at < 0 ? undefined : { line: at + 1, value: rows[at]?.[1] ?? '' };
}

/** The members who can get a number. They need a role in this season, and for Play-Cricket they have to be players. */
export function candidatesOf(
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

export function storedNumber({ address }: Contact, forMemNum: boolean): string {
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
  const isOwner = (row: MatchRow) => (member: Contact) => storedNumber(member, forMemNum) === row.number;
  const owners = new Map<MatchRow, Contact | undefined>();
  // Several members of a family can have the same number, so the name is compared, too.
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
      return { ...row, member: row.first ? take((member) => isSameName(member, row)) : undefined };
    })
    .sort(sortByAttentionFirst);
}

const isRenewed = ({ expiry }: MatchRow, { address }: Contact) =>
  !!expiry.trim() && expiry !== address.clubData?.clubMembership?.expiry;

const start = (name: string) => normaliseForSearch(name.trim()).slice(0, 3);

function isSameName({ firstName, lastName }: Contact, { first, last }: MatchRow): boolean {
  const isSameLast = normaliseForSearch(lastName.trim()) === normaliseForSearch(last.trim());
  return isSameLast && start(firstName) === start(first);
}

/** Sorts rows that have to be checked before the others. */
export function sortByAttentionFirst(a: MatchRow, b: MatchRow): number {
  const rank = ({ member, alreadyMatched, isRenewed: renewed }: MatchRow) =>
    alreadyMatched && !renewed ? 2 : member ? 1 : 0;
  return rank(a) - rank(b) || a.last.localeCompare(b.last);
}

/** Adds the number to the member's other club data, or removes it if there is no row. */
export function withNumber(clubData: ClubData | undefined, forMemNum: boolean, row?: MatchRow): ClubData {
  if (!forMemNum) {
    const playCricket = { ...clubData?.playCricket, memberId: row ? Number(row.number) : -1 };
    return { ...clubData, playCricket };
  }
  return {
    ...clubData,
    clubMembership: { ...clubData?.clubMembership, number: row?.number ?? -1, expiry: row?.expiry || -1 },
  };
}
