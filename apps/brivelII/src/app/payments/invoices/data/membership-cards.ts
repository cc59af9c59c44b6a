import type { ClubData, MembershipCheck } from '@common/wire/contacts';
import type { ClubSeason } from '@common/wire/payments/products';

export interface MembershipCard {
  /** The membership number as the club entered it. */
  number?: string;
  /** The name of the membership, if there is no number. */
  title?: string;
  /** The expiry date as the club entered it. */
  expiry?: string;
  endTimestamp?: number;
  season?: string;
  /** Why the card isn't valid. */
  missingRequirement?: 'acceptance' | 'payment';
}

/** Returns a card with the member's number or, if they have none, a card for each of their memberships. */
export function createMembershipCards(
  clubMembership: ClubData['clubMembership'],
  membershipCheck?: Partial<MembershipCheck>,
  season?: Pick<ClubSeason, 'endTimestamp'>,
  isWaitingForAcceptance = false,
): MembershipCard[] {
  const number = trimmedOrUndefined(clubMembership?.number);
  const expiry = trimmedOrUndefined(clubMembership?.expiry);
  if (isWaitingForAcceptance) return [{ number, missingRequirement: 'acceptance' }];

  // An unpaid membership makes the card invalid, because stewards rely on it. A date that the club has entered counts
  // without a payment.
  const isUnpaid = membershipCheck?.hasMembership === false && !membershipCheck.notRequired;
  if (isUnpaid && !expiry) return [{ number, missingRequirement: 'payment' }];

  const titles = membershipCheck?.titles ?? [];
  if (!number && !titles.length) return [{ number, expiry }];

  const validity: MembershipCard = {
    expiry,
    endTimestamp: season && season.endTimestamp > -1 ? season.endTimestamp : undefined,
    season: membershipCheck?.clubSeason?.title,
  };
  if (number) return [{ number, ...validity }];
  return titles.map((title) => ({ title, ...validity }));
}

/** Returns the text, or undefined if it is empty. Imported data have -1 for missing values. */
function trimmedOrUndefined(value: string | number | undefined): string | undefined {
  const text = String(value ?? '').trim();
  const isMissing = text === '' || text === '-1';
  return isMissing ? undefined : text;
}
