import type { Relations } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { Stored } from './store/schema';

/**
 * The current user while nobody is signed in, so that it is never undefined. To recognise it, check `userAccountId`.
 */
export const noUser: CurrentUser = {
  userAccountId: 0,
  userHash: '',
  firstName: '',
  lastName: '',
  email: '',
  mobiles: [],
  dob: null,
  gender: '',
  occupation: '',
  portraitSource: '',
  hasProfileImage: false,
};

/** Updates the person's record, and keeps the fields that only this device knows. */
export function mergeUserRecord(
  currentUser: Stored<CurrentUser>,
  newUser: Omit<CurrentUser, 'userHash'> & { userHash?: string },
  portraitChanged = false,
): Stored<CurrentUser> {
  const { rowId, meta, localPortraitSource } = currentUser;
  const isSameClub = newUser.addressBookId === currentUser.addressBookId;
  const isSamePortrait = !portraitChanged && newUser.portraitSource === currentUser.portraitSource;
  return {
    ...newUser,
    dependants: mergeDependants(currentUser, newUser),
    rowId,
    meta,
    // Each club needs different details, so the person has to check their profile in each.
    hasCheckedProfile: isSameClub && currentUser.hasCheckedProfile,
    userHash: newUser.userHash || currentUser.userHash,
    isSupportUser: newUser.isSupportUser ?? currentUser.isSupportUser,
    localPortraitSource: isSamePortrait ? localPortraitSource : undefined,
    brivelSettings: newUser.brivelSettings ?? currentUser.brivelSettings,
    notificationSettings: newUser.notificationSettings ?? currentUser.notificationSettings,
  };
}

/**
 * Returns the children for whom the person is responsible, by the id of their club's address book. Each club only sends
 * its own members, so the children in other clubs are taken from the current record.
 */
function mergeDependants(
  currentUser: CurrentUser,
  sentUser: Pick<CurrentUser, 'addressBookId' | 'dependants'>,
): CurrentUser['dependants'] {
  const relativesByClub: Relations = { ...currentUser.dependants };
  if (sentUser.addressBookId) {
    // If the club sends no children, the person is no longer responsible for anybody there.
    relativesByClub[sentUser.addressBookId] = {};
  }
  Object.assign(relativesByClub, sentUser.dependants);
  return withoutOtherRelatives(relativesByClub);
}

/** Leaves out relatives for whom the person isn't responsible. */
function withoutOtherRelatives(relativesByClub: Relations): Relations {
  const dependantsByClub: Relations = {};
  for (const [clubId, relatives] of Object.entries(relativesByClub)) {
    const links = Object.entries(relatives).filter(([, link]) => link?.guardian !== false);
    dependantsByClub[clubId] = Object.fromEntries(links);
  }
  return dependantsByClub;
}
