import { toExternalUrl } from '@app/platform/data/urls';
import { ageOf } from '@common/members';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export function lotteryOf({ partnerData }: Pick<ClubRecord, 'partnerData'>): LotteryPartnerData | undefined {
  return partnerData?.brivelLottery;
}

const ADULT = 18;

/** Where a member buys tickets. Nobody plays before they are of age. */
export function playPage(
  club: Pick<ClubRecord, 'partnerData'>,
  { dob }: Partial<Pick<CurrentUser, 'dob'>>,
): string | undefined {
  const age = ageOf(dob);
  return typeof age === 'number' && age < ADULT ? undefined : ticketPage(club);
}

/** Where the club's lottery tickets are sold; nothing for what isn't a web page. */
export function ticketPage(club: Pick<ClubRecord, 'partnerData'>): string | undefined {
  const { microSiteUrl } = lotteryOf(club) ?? {};
  const address = microSiteUrl ? toExternalUrl(microSiteUrl) : undefined;
  return /^https?:/.test(address ?? '') ? address : undefined;
}
