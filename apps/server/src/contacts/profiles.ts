import { ageOf, fullName, isAdult } from '@common/members';
import type { PersonalFields } from '@common/writers';
import { refuseUnless, type Session } from '../handlers';
import { addressesAndNumbersOf, isConfirmedByOwner } from '../sign-up/accounts';
import type { Account, Member } from '../world';
import { birthdaysInClubs, reportNewBirthday } from './new-birthdays';
import { reportTakenName } from './taken-names';

/** The person who changes a record, and the pass of the link, if the person uses one. */
type Editor = Pick<Session, 'world' | 'userId' | 'pass'>;

/**
 * Whether the editor may change an account’s details in all clubs. Its owner may, and so may the parents if the owner
 * is a child or has never confirmed an address.
 */
export function canSpeakFor({ world, userId, pass }: Editor, account: Account): boolean {
  if (pass) return false;
  if (account.userAccountId === userId) return true;

  const hasConfirmedAddress = addressesAndNumbersOf(account).some((address) =>
    isConfirmedByOwner(world, account, address),
  );
  const needsParents = !isAdult(ageOf(account.dob)) || !hasConfirmedAddress;
  return needsParents && world.parentIdsOf(account.userAccountId).includes(userId);
}

/**
 * Whether the editor may change the details of somebody who has never signed up and is only in this club. If this
 * person has guardians, only a guardian may do so.
 */
function canSpeakForUnregistered({ world, userId, pass }: Editor, account: Account, club: string): boolean {
  const hasSignedUp = account.registered !== -1;
  if (hasSignedUp) return false;

  const memberships = world.openedMembershipsOf(account.userAccountId);
  const isOnlyInThisClub = memberships.every((membership) => membership.club === club);
  const isSignedIn = !pass;
  const isGuardianIfThereAreAny = memberships.every(({ guardianIds, namedGuardianIds }) => {
    const isGuardian = isSignedIn && guardianIds.includes(userId);
    return isGuardian || !namedGuardianIds.length;
  });
  return isOnlyInThisClub && isGuardianIfThereAreAny;
}

/**
 * Stores changed details of a member. Changes by the member’s family usually apply in all clubs, and then this returns
 * true. All other changes only apply in this club.
 */
export function storePersonalDetails(
  editor: Editor,
  member: Member,
  requestedDetails: Partial<PersonalFields>,
): boolean {
  const previousBirthdays = birthdaysInClubs(editor.world, member.userAccountId);
  const appliesInAllClubs = changePersonalDetails(editor, member, requestedDetails);
  reportNewBirthday(editor, previousBirthdays);
  return appliesInAllClubs;
}

function changePersonalDetails(
  editor: Editor,
  member: Member,
  requestedDetails: Partial<PersonalFields>,
): boolean {
  const { world, userId, pass } = editor;
  const { club, userAccountId } = member;
  const isSignedIn = !pass;
  const isOwnAccount = isSignedIn && userAccountId === userId;
  const clubsOwnRecord = isOwnAccount ? undefined : member.detailsTypedByClub;
  const record = clubsOwnRecord ?? (world.accounts.get(userAccountId) as Account);
  const changes = selectChangedDetails({ ...record, ...member.correctedDetails }, requestedDetails);
  refuseToMakeOneselfAdult(editor, record, changes);
  refuseToMakeOneselfChild(editor, record, changes);

  const edited = Date.now();
  if (clubsOwnRecord) {
    Object.assign(clubsOwnRecord, changes, { edited });
    return false;
  }
  const appliesInAllClubs = canSpeakFor(editor, record) || canSpeakForUnregistered(editor, record, club);
  if (appliesInAllClubs) {
    const previousName = fullName(record);
    Object.assign(record, changes, { edited });
    if (fullName(record) !== previousName) {
      const clubs = world.clubsOf(userAccountId).map((clubRecord) => clubRecord.club);
      reportTakenName(world, record, previousName, clubs);
    }
    removeCorrections(editor, userAccountId, changes);
    return true;
  }

  Object.assign(member, { edited, correctedDetails: { ...member.correctedDetails, ...changes } });
  // Usually, corrections by a club don’t change the account. But if somebody who has never signed up is a child, the
  // account needs the birthday, too, so that the child is protected.
  const isChild = !isAdult(ageOf(changes.dob));
  if (isChild && record.registered === -1) {
    Object.assign(record, { dob: changes.dob, edited });
  }
  return false;
}

function selectChangedDetails(
  currentDetails: Partial<PersonalFields>,
  requestedDetails: Partial<PersonalFields>,
): Partial<PersonalFields> {
  const changedEntries = Object.entries(requestedDetails).filter(([name, value]) => {
    const isSent = value !== undefined && value !== null;
    return isSent && value !== currentDetails[name as keyof PersonalFields];
  });
  return Object.fromEntries(changedEntries) as Partial<PersonalFields>;
}

/**
 * Refuses a birthday with which a child would become an adult. Otherwise, the child could remove the protection by the
 * parents.
 */
function refuseToMakeOneselfAdult(
  { world, userId }: Editor,
  { userAccountId, dob }: Account,
  changes: Partial<PersonalFields>,
): void {
  const becomesAdult = changes.dob !== undefined && !isAdult(ageOf(dob)) && isAdult(ageOf(changes.dob));
  if (!becomesAdult || userAccountId !== userId) return;

  const hasGuardians = world
    .openedMembershipsOf(userAccountId)
    .some(({ namedGuardianIds }) => namedGuardianIds.length);
  refuseUnless(!hasGuardians, 'Please ask a parent to change your date of birth');
}

/**
 * Refuses a birthday with which an adult would count as a child. Children may write to each other when no adult can read
 * it. A child who has registered as an adult needs a guardian, and so has to be registered again.
 */
function refuseToMakeOneselfChild(
  { userId }: Editor,
  { userAccountId, dob }: Account,
  changes: Partial<PersonalFields>,
): void {
  if (changes.dob === undefined || userAccountId !== userId) return;

  const isKnownAdult = (birthday: Account['dob']) =>
    isAdult(ageOf(birthday)) && ageOf(birthday) !== 'Unknown';
  refuseUnless(
    !isKnownAdult(dob) || isKnownAdult(changes.dob),
    'With this date of birth, you’d be under 18. If it’s right, please ask a parent to register you.',
  );
}

/** Removes earlier corrections by clubs, because the family has now entered these details itself. */
function removeCorrections(
  { world }: Editor,
  userAccountId: number,
  newDetails: Partial<PersonalFields>,
): void {
  for (const { correctedDetails = {} } of world.openedMembershipsOf(userAccountId)) {
    for (const name of Object.keys(newDetails)) {
      delete correctedDetails[name as keyof PersonalFields];
    }
  }
}

/**
 * Stores that a guardian has confirmed a child’s membership. Missing details are filled in with what the guardian says,
 * or else with what the club typed.
 */
export function confirmChildMembership(
  editor: Editor,
  member: Member,
  detailsFromGuardian: Partial<PersonalFields> = {},
): void {
  const { detailsTypedByClub, club, userAccountId } = member;
  delete member.detailsTypedByClub;
  delete member.confirmedAddresses;
  member.edited = Date.now();

  const currentDetails = editor.world.personIn(club, userAccountId);
  const missingDetails: Partial<PersonalFields> = {};
  for (const name of ['dob', 'gender', 'occupation'] as const) {
    const newValue = detailsFromGuardian[name] || detailsTypedByClub?.[name];
    if (!currentDetails?.[name] && newValue) {
      missingDetails[name] = newValue;
    }
  }
  storePersonalDetails(editor, member, missingDetails);
}
