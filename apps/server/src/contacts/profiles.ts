import { ageOf, isAdult } from '@common/members';
import type { PersonalFields } from '@common/writers';
import { refuseUnless, type Session } from '../handlers';
import { addressesAndNumbersOf, isConfirmedByOwner } from '../sign-up/accounts';
import type { Account, Member } from '../world';

type Who = Pick<Session, 'world' | 'userId' | 'pass'>;

/**
 * Whether somebody may speak for a person in all clubs: the person themselves, and the parents of a child or of
 * somebody who hasn’t confirmed an address yet.
 */
export function canSpeakFor({ world, userId, pass }: Who, account: Account): boolean {
  if (pass) return false;
  if (account.userAccountId === userId) return true;
  const isProvenThere = addressesAndNumbersOf(account).some((way) => isConfirmedByOwner(world, account, way));
  const isInCare = !isAdult(ageOf(account.dob)) || !isProvenThere;
  return isInCare && world.parentIdsOf(account.userAccountId).includes(userId);
}

/**
 * Whether the person never signed up and only this club knows them. Then their guardians in this club speak for them,
 * or if they have none, everybody who may edit them.
 */
const isClubs = (
  { world, userId, pass }: Who,
  { userAccountId, registered }: Account,
  club: string,
): boolean =>
  registered === -1 &&
  world
    .openedMembershipsOf(userAccountId)
    .every(
      ({ club: knows, guardianIds }) =>
        knows === club && (!guardianIds.length || (!pass && guardianIds.includes(userId))),
    );

/**
 * Stores changed details of a member. Changes by the person’s family apply in all clubs, and other changes only in this
 * club. Returns true if they apply in all clubs. Forms send all their fields, so unchanged ones are ignored.
 */
export function storePersonalDetails(who: Who, member: Member, said: Partial<PersonalFields>): boolean {
  const { world, userId, pass } = who;
  const { club, userAccountId } = member;
  const entered = !pass && userAccountId === userId ? undefined : member.detailsTypedByClub;
  const record = entered ?? (world.accounts.get(userAccountId) as Account);
  const shown = { ...record, ...member.correctedDetails };
  const isForAll = !entered && (canSpeakFor(who, record) || isClubs(who, record, club));
  const changed = Object.fromEntries(
    Object.entries(said).filter(
      ([name, value]) => value != null && value !== shown[name as keyof PersonalFields],
    ),
  ) as Partial<PersonalFields>;
  const isCared = () =>
    world.openedMembershipsOf(userAccountId).some(({ guardianIds }) => guardianIds.length);
  const comesOfAge = changed.dob !== undefined && !isAdult(ageOf(record.dob)) && isAdult(ageOf(changed.dob));
  // Children mustn’t make themselves adults, because they would lose the protection of their parents.
  const isOwnWord = comesOfAge && userAccountId === userId && isCared();
  refuseUnless(!isOwnWord, 'Please ask a parent to change your date of birth');
  const edited = Date.now();
  if (entered) {
    Object.assign(entered, changed, { edited });
  } else if (isForAll) {
    Object.assign(record, changed, { edited });
    for (const { correctedDetails = {} } of world.openedMembershipsOf(userAccountId)) {
      for (const name of Object.keys(changed)) {
        delete correctedDetails[name as keyof PersonalFields];
      }
    }
  } else {
    Object.assign(member, { edited, correctedDetails: { ...member.correctedDetails, ...changed } });
    // If the person never signed up, only their club can say that they are a child. So the birthday is also stored in
    // their account.
    const isChilds = !isAdult(ageOf(changed.dob));
    if (isChilds && record.registered === -1) {
      Object.assign(record, { dob: changed.dob, edited });
    }
  }
  return isForAll;
}

/**
 * A guardian confirms that a child belongs to a club. Missing details are filled in with what the guardian says, or
 * else with what the club typed.
 */
export function confirmChildMembership(who: Who, member: Member, said: Partial<PersonalFields> = {}): void {
  const { detailsTypedByClub, club, userAccountId } = member;
  delete member.detailsTypedByClub;
  delete member.confirmedAddresses;
  member.edited = Date.now();
  const known = who.world.personIn(club, userAccountId);
  const missing = (['dob', 'gender', 'occupation'] as const).flatMap((name) => {
    const value = !known?.[name] && (said[name] || detailsTypedByClub?.[name]);
    return value ? [[name, value]] : [];
  });
  storePersonalDetails(who, member, Object.fromEntries(missing) as Partial<PersonalFields>);
}
