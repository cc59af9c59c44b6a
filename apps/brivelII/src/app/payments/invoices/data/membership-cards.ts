import type { ClubData, MembershipCheck } from '@common/wire/contacts';
import type { ClubSeason } from '@common/wire/payments/products';

export interface MembershipCard {
  /** As the club wrote it. */
  number?: string;
  /** The membership that was bought, for who has no number. */
  title?: string;
  /** As the club wrote it. */
  expiry?: string;
  endTimestamp?: number;
  season?: string;
  /** Why it isn't valid. */
  missing?: 'acceptance' | 'payment';
}

/** One card with the member's number, or else one for each membership that they bought. */
export function cardsOf(
  membership: ClubData['clubMembership'],
  checked?: Partial<MembershipCheck>,
  season?: Pick<ClubSeason, 'endTimestamp'>,
  waits = false,
): MembershipCard[] {
  const number = written(membership?.number);
  const expiry = written(membership?.expiry);
  // A steward at the gate trusts the card. What the club wrote itself holds without a payment.
  const owes = checked?.hasMembership === false && !checked.notRequired && !expiry;
  if (waits || owes) return [{ number, missing: waits ? 'acceptance' : 'payment' }];

  const titles = checked?.titles ?? [];
  if (!number && !titles.length) return [{ number, expiry }];

  const validity: MembershipCard = {
    expiry,
    endTimestamp: season && season.endTimestamp > -1 ? season.endTimestamp : undefined,
    season: checked?.clubSeason?.title,
  };
  if (number) return [{ number, ...validity }];
  return titles.map((title) => ({ title, ...validity }));
}

/** An import leaves -1 where the club gave nothing, as a number or a text. */
function written(value: string | number | undefined): string | undefined {
  const text = String(value ?? '').trim();
  return text && text !== '-1' ? text : undefined;
}
