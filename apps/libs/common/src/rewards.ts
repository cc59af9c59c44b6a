import type { RewardsPartnerData } from './wire/fundraising';
import type { ClubRecord } from './wire/session';

/** The club's settings for the rewards, or undefined if it doesn't take part. */
export function rewardsSettingsOf({
  partnerData,
}: Pick<ClubRecord, 'partnerData'>): RewardsPartnerData | undefined {
  return partnerData?.brivelKindred;
}

/** Whether the rewards are on and their start date is over, so that purchases count for the club. */
export function isRaisingMoney(
  settings: RewardsPartnerData | undefined,
  now = Date.now(),
): settings is RewardsPartnerData {
  if (!settings?.live || !settings.fundraisingDate) return false;
  return settings.fundraisingDate < now;
}
