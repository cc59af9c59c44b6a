import type { ClubAdvert, ClubRecord } from './wire/session';

/** The advert that a club is showing at the moment, if any. */
export const liveAdvert = (
  { partnerData }: Pick<ClubRecord, 'partnerData'>,
  now = Date.now(),
): ClubAdvert | undefined =>
  partnerData?.clubAdverts?.find(({ live, expiry }) => live && (expiry < 0 || expiry > now));
