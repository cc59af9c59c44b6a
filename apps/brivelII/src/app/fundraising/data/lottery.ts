import { toExternalUrl } from '@app/platform/data/urls';
import { ageOf } from '@common/members';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export function lotteryOf({ partnerData }: Pick<ClubRecord, 'partnerData'>): LotteryPartnerData | undefined {
  return partnerData?.brivelLottery;
}

const ADULT = 18;

/** The page on which a user can buy tickets, or undefined if they are under 18. */
export function playPage(
  club: Pick<ClubRecord, 'partnerData'>,
  { dob }: Partial<Pick<CurrentUser, 'dob'>>,
): string | undefined {
  const age = ageOf(dob);
  return typeof age === 'number' && age < ADULT ? undefined : ticketPage(club);
}

/** The page that sells the club's lottery tickets, or undefined if the stored address isn't a web page. */
export function ticketPage(club: Pick<ClubRecord, 'partnerData'>): string | undefined {
  const { microSiteUrl } = lotteryOf(club) ?? {};
  const address = microSiteUrl ? toExternalUrl(microSiteUrl) : undefined;
  return /^https?:/.test(address ?? '') ? address : undefined;
}
