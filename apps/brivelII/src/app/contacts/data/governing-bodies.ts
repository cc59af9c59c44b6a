import { Environment } from '@common/environment';
import { CRICKET, HOCKEY } from '@common/sports';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

const ENGLAND_ID = 1000;
/** Older accounts have the id of the whole United Kingdom. */
const UNITED_KINGDOM_ID = 1237;
/** The ids of Scotland and Wales. */
const OTHER_BRITISH_IDS = [1244, 1245];

function isEnglish({ countryId = 0, address }: CurrentUser): boolean {
  const hasEnglishId = [ENGLAND_ID, UNITED_KINGDOM_ID].includes(countryId);
  return countryId > 0 && (hasEnglishId || address?.country === 'England');
}

/** Whether the national hockey association asks the club's members for their consent. */
export function needsHockeyConsent(club: Partial<ClubRecord>, user: CurrentUser): boolean {
  const { sportCodeId, clientSettings, voucherCode = '' } = club;
  const isExcluded =
    !!clientSettings?.['hideEhParticipation'] || Environment.ehExcludedVoucherCodes.includes(voucherCode);
  return sportCodeId === HOCKEY && !isExcluded && isEnglish(user);
}

/** Whether the club may pass on data to cricket's governing body, if its members agree. */
export function sharesWithCricketBoard(club: ClubRecord, user: CurrentUser, demoClub: string): boolean {
  const isDemoClub = !!demoClub && club.club === demoClub;
  const playsCricket = club.sportCodeId === CRICKET || isDemoClub;
  return playsCricket && isEnglish(user) && !!club.registrationSettings?.['ecbOptIn'];
}

/** Whether cricket's governing body counts the person as British. */
function isBritish({ countryId = 0, address }: CurrentUser): boolean {
  const hasBritishId = [ENGLAND_ID, UNITED_KINGDOM_ID, ...OTHER_BRITISH_IDS].includes(countryId);
  const livesInBritain = ['England', 'Wales', 'Scotland'].includes(address?.country ?? '');
  return countryId > 0 && (hasBritishId || livesInBritain);
}

/**
 * Tells which governing bodies need data about the club's members. The table of members has a column and a tool for
 * each of them.
 */
export function governingBodies(club: ClubRecord, user: CurrentUser): { hockey: boolean; cricket: boolean } {
  return {
    hockey: Environment.participationColumnClubs.includes(club.club) || needsHockeyConsent(club, user),
    cricket: club.sportCodeId === CRICKET && isBritish(user),
  };
}
