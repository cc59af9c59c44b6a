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

function createMatchRow(id: number, name: string, number: string, expiry = ''): MatchRow {
  const [firstName = '', ...otherNames] = name.trim().split(/\s+/);
  return { id, name: name.trim(), firstName, lastName: otherNames.join(' '), number, expiry };
}

export const createPlayerRows = (players: readonly PlayCricketPlayer[]): MatchRow[] =>
  players.map(({ name, member_id }, id) => createMatchRow(id, name, String(member_id)));

/** Converts the rows of a spreadsheet. Rows without a number are left out. */
export const createMembershipRows = (rows: readonly string[][]): MatchRow[] =>
  rows.flatMap(([name = '', number = '', expiry = ''], id) =>
    number.trim() ? createMatchRow(id, name, number, expiry) : [],
  );

/** The first line with an invalid number. Lines are counted from 1. */
export function findInvalidNumber(rows: readonly string[][]): { line: number; value: string } | undefined {
  const index = rows.findIndex(([, number = '']) => Number.isNaN(Number(number)));
  const invalidRow = rows[index];
  return invalidRow && { line: index + 1, value: invalidRow[1] ?? '' };
}

/** The members who can get a number. They need a role in this season, and for Play-Cricket they have to be players. */
export function membersToMatch(
  members: readonly Contact[],
  labels: readonly ContactLabel[],
  forMembershipNumbers: boolean,
): Contact[] {
  const currentLabels = labels.filter((label) => isLive(label) && isInCurrentSeason(label));
  const currentLabelIds = new Set(currentLabels.map(({ contactLabelId }) => contactLabelId));
  const hasSuitableRole = ({ addressLabels }: Contact) =>
    addressLabels.some((role) => {
      const isCurrent = isLive(role) && currentLabelIds.has(role.contactLabelId);
      return isCurrent && (forMembershipNumbers || role.clubRole.isPlayer);
    });
  return members.filter(
    (member) => !isDeletedMember(member) && !isWaiting(member) && hasSuitableRole(member),
  );
}

/** The member's membership number, or their id on Play-Cricket. Empty if they have none. */
export function storedNumberOf({ address }: Contact, forMembershipNumbers: boolean): string {
  const { clubMembership, playCricket } = address.clubData ?? {};
  const number = forMembershipNumbers ? clubMembership?.number : playCricket?.memberId;
  const isMissing = number === undefined || Number(number) === REMOVED;
  return isMissing ? '' : String(number);
}

/** The server stores this if a number was removed. */
const REMOVED = -1;

/**
 * Finds the member for each row: first by the number that they already have, and then by name. Each member is used only
 * once.
 */
export function matchNames(
  rows: readonly MatchRow[],
  candidates: readonly Contact[],
  forMembershipNumbers: boolean,
): MatchRow[] {
  const freeMembers = new Set(candidates);
  /** Finds a member who doesn't belong to another row yet, and reserves them. */
  const takeMember = (matches: (member: Contact) => boolean) => {
    for (const member of freeMembers) {
      if (matches(member)) {
        freeMembers.delete(member);
        return member;
      }
    }
    return undefined;
  };
  const hasNumberOf = (row: MatchRow, member: Contact) =>
    storedNumberOf(member, forMembershipNumbers) === row.number;

  const owners = new Map<MatchRow, Contact | undefined>();
  // Several members of a family can have the same number. So it is first assigned to the member who also has the same
  // name.
  for (const row of rows) {
    const owner = takeMember((member) => hasNumberOf(row, member) && isSameName(member, row));
    owners.set(row, owner);
  }
  for (const row of rows) {
    const owner = owners.get(row) ?? takeMember((member) => hasNumberOf(row, member));
    owners.set(row, owner);
  }
  const matchedRows = rows.map((row): MatchRow => {
    const owner = owners.get(row);
    if (owner) {
      return { ...row, member: owner, alreadyMatched: true, isRenewed: isExpiryDateChanged(row, owner) };
    }
    const namesake = row.firstName ? takeMember((member) => isSameName(member, row)) : undefined;
    return { ...row, member: namesake };
  });
  return matchedRows.sort(sortByAttentionFirst);
}

const isExpiryDateChanged = ({ expiry }: MatchRow, { address }: Contact) =>
  !!expiry.trim() && expiry !== address.clubData?.clubMembership?.expiry;

const nameStart = (name: string) => normaliseForSearch(name.trim()).slice(0, 3);

/** Compares the last name, and only the beginning of the first name, which may be shortened. */
function isSameName(member: Contact, row: MatchRow): boolean {
  const isSameLastName =
    normaliseForSearch(member.lastName.trim()) === normaliseForSearch(row.lastName.trim());
  return isSameLastName && nameStart(member.firstName) === nameStart(row.firstName);
}

/**
 * Sorts the rows: first those without a member, then those that somebody has to check, and finally those that are
 * already correct.
 */
export function sortByAttentionFirst(rowA: MatchRow, rowB: MatchRow): number {
  const rankDifference = rankOf(rowA) - rankOf(rowB);
  const haveSameRank = rankDifference === 0;
  return haveSameRank ? rowA.lastName.localeCompare(rowB.lastName) : rankDifference;
}

/** The order of the rows. The first ones need the person's attention most. */
const ranks = { withoutMember: 0, toSave: 1, alreadySaved: 2 };

function rankOf({ member, alreadyMatched, isRenewed }: MatchRow): number {
  if (!member) return ranks.withoutMember;

  const mustBeSaved = !alreadyMatched || isRenewed;
  return mustBeSaved ? ranks.toSave : ranks.alreadySaved;
}

/** Adds the number from the row to the member's other club data. Without a row, it removes the number. */
export function clubDataWithNumber(
  clubData: ClubData | undefined,
  forMembershipNumbers: boolean,
  row?: MatchRow,
): ClubData {
  if (forMembershipNumbers) {
    const number = row?.number ?? REMOVED;
    const expiry = row?.expiry || REMOVED;
    return { ...clubData, clubMembership: { ...clubData?.clubMembership, number, expiry } };
  }
  const memberId = row ? Number(row.number) : REMOVED;
  return { ...clubData, playCricket: { ...clubData?.playCricket, memberId } };
}
