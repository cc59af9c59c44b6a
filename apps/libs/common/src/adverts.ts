import type { ClubAdvert, ClubRecord } from './wire/session';

/** What a club advertises now. */
export const liveAdvert = (
  { partnerData }: Pick<ClubRecord, 'partnerData'>,
  now = Date.now(),
): ClubAdvert | undefined =>
  partnerData?.clubAdverts?.find(({ live, expiry }) => live && (expiry < 0 || expiry > now));
