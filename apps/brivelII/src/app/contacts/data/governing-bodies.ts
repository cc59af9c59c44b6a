import { Environment } from '@common/environment';
import { CRICKET, HOCKEY } from '@common/sports';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** England, and the United Kingdom as older accounts have it. */
const HOME = [1000, 1237];

function isEnglish({ countryId = 0, address }: CurrentUser): boolean {
  return countryId > 0 && (HOME.includes(countryId) || address?.country === 'England');
}

/** Whether the national hockey body asks the club's members to agree to something. */
export function asksHockeyConsent(
  { sportCodeId, clientSettings, voucherCode = '' }: Partial<ClubRecord>,
  user: CurrentUser,
): boolean {
  const isExcluded =
    !!clientSettings?.['hideEhParticipation'] || Environment.ehExcludedVoucherCodes.includes(voucherCode);
  return sportCodeId === HOCKEY && !isExcluded && isEnglish(user);
}

/** Whether cricket's governing body may be given what its members let it have. */
export function sharesWithCricketBoard(club: ClubRecord, user: CurrentUser, demoClub: string): boolean {
  const plays = club.sportCodeId === CRICKET || (!!demoClub && club.club === demoClub);
  return plays && isEnglish(user) && !!club.registrationSettings?.['ecbOptIn'];
}

/** British, as cricket's governing body counts it. */
function isBritish({ countryId = 0, address }: CurrentUser): boolean {
  const isThere = ['England', 'Wales', 'Scotland'].includes(address?.country ?? '');
  return countryId > 0 && ([...HOME, 1244, 1245].includes(countryId) || isThere);
}

/** Which governing body wants to know of the club's members: the table of them has a column and a tool for it. */
export function governingBodies(club: ClubRecord, user: CurrentUser): { hockey: boolean; cricket: boolean } {
  return {
    hockey: Environment.participationColumnClubs.includes(club.club) || asksHockeyConsent(club, user),
    cricket: club.sportCodeId === CRICKET && isBritish(user),
  };
}
