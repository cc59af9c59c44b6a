import { Environment } from '@common/environment';
import { CRICKET, HOCKEY } from '@common/sports';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** The ids of England and, for older accounts, of the United Kingdom. */
const HOME = [1000, 1237];

function isEnglish({ countryId = 0, address }: CurrentUser): boolean {
  return countryId > 0 && (HOME.includes(countryId) || address?.country === 'England');
}

/** Whether the national hockey association asks the club's members for their consent. */
export function asksHockeyConsent(
  { sportCodeId, clientSettings, voucherCode = '' }: Partial<ClubRecord>,
  user: CurrentUser,
): boolean {
  const isExcluded =
    !!clientSettings?.['hideEhParticipation'] || Environment.ehExcludedVoucherCodes.includes(voucherCode);
  return sportCodeId === HOCKEY && !isExcluded && isEnglish(user);
}

/** Whether the club may pass on data to cricket's governing body, if its members agree. */
export function sharesWithCricketBoard(club: ClubRecord, user: CurrentUser, demoClub: string): boolean {
  const plays = club.sportCodeId === CRICKET || (!!demoClub && club.club === demoClub);
  return plays && isEnglish(user) && !!club.registrationSettings?.['ecbOptIn'];
}

/** Whether cricket's governing body counts the person as British. */
function isBritish({ countryId = 0, address }: CurrentUser): boolean {
  const isThere = ['England', 'Wales', 'Scotland'].includes(address?.country ?? '');
  return countryId > 0 && ([...HOME, 1244, 1245].includes(countryId) || isThere);
}

/**
 * The governing bodies that need data about the club's members. For these, the table of members has a column and a
 * tool.
 */
export function governingBodies(club: ClubRecord, user: CurrentUser): { hockey: boolean; cricket: boolean } {
  return {
    hockey: Environment.participationColumnClubs.includes(club.club) || asksHockeyConsent(club, user),
    cricket: club.sportCodeId === CRICKET && isBritish(user),
  };
}
