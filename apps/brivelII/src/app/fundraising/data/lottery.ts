import { outsideAddress } from '@app/platform/data/addresses';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';

export function lotteryOf({ partnerData }: Pick<ClubRecord, 'partnerData'>): LotteryPartnerData | undefined {
  return partnerData?.brivelLottery;
}

/** Where the club's lottery tickets are sold; nothing for what isn't a web page. */
export function ticketPage(club: Pick<ClubRecord, 'partnerData'>): string | undefined {
  const { microSiteUrl } = lotteryOf(club) ?? {};
  const address = microSiteUrl ? outsideAddress(microSiteUrl) : undefined;
  return /^https?:/.test(address ?? '') ? address : undefined;
}
