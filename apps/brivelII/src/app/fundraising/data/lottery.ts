import { toExternalUrl } from '@app/platform/data/urls';
import { ageOf } from '@common/members';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export function lotterySettingsOf({
  partnerData,
}: Pick<ClubRecord, 'partnerData'>): LotteryPartnerData | undefined {
  return partnerData?.brivelLottery;
}

export const ADULT_AGE = 18;

/** The page on which a user can buy tickets, or undefined if they are under 18. */
export function ticketPageForUser(
  club: Pick<ClubRecord, 'partnerData'>,
  { dob }: Partial<Pick<CurrentUser, 'dob'>>,
): string | undefined {
  const age = ageOf(dob);
  const isMinor = age !== 'Unknown' && age < ADULT_AGE;
  return isMinor ? undefined : ticketPageOf(club);
}

/** The page that sells the club's lottery tickets, or undefined if the stored address isn't a web page. */
export function ticketPageOf(club: Pick<ClubRecord, 'partnerData'>): string | undefined {
  const { microSiteUrl } = lotterySettingsOf(club) ?? {};
  const address = microSiteUrl ? toExternalUrl(microSiteUrl) : undefined;
  const isWebPage = /^https?:/.test(address ?? '');
  return isWebPage ? address : undefined;
}
