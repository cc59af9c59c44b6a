import { ageOf, isAdult, normalisedBirthday } from '@common/members';
import { type Described, mayBeSamePerson } from '@common/same-person';
import { refuseUnless, type Session } from '../handlers';
import { wasRemoved } from '../protection/removed-people';
import { isEnteredByClub } from '../registration/team-requests';
import { accountWithEmail, addressesAndNumbersOf, plainPhoneNumber } from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { canSignIn, withoutAddress } from './entered-people';
import { addGuardiansToAllTeams } from './joining-team';
import { removeFromClub } from './leaving-club';
import { moveMember } from './moving-member';
import { Contacts, pushMember } from './records';
import { reportFirstGuardian } from './wrong-addresses';

// Clubs often enter a child with the address of a parent. So an address says whom the club can reach, and not who the
// member is. This file decides on whose account somebody is whom the club enters, also if it corrects the address later.

/** Where somebody belongs whom the club enters. */
export interface PlaceInClub {
  /**
   * - `owner`: on the account with this address, if there is one. Its owner is asked whether this is them.
   * - `shared`: on an account of their own. Whoever opens the club first with this address looks after the others.
   * - `dependant`: on an account of their own. The address’s owner is a member, and becomes their guardian.
   * - `unreachable`: on an account of their own, and the club can’t reach them yet.
   * - `known`: nowhere, because they are in the club already.
   * - `taken`: nowhere, because another member has this address, and may not be a relative.
   */
  kind: 'owner' | 'shared' | 'dependant' | 'unreachable' | 'known' | 'taken';
  /** The member whom the club already reaches with this address. */
  member?: Member;
}

/** What a club enters about a new person. */
interface EnteredDetails extends Described {
  email?: string;
  mobileNumber?: string;
}

/** Decides where a new person belongs. `owner` is the account with their address or number. */
export function findPlace(session: Session, person: EnteredDetails, owner: Account | undefined): PlaceInClub {
  const { world, club, userId, rights } = session;
  const member = owner && world.membership(club, owner.userAccountId);
  const relatives = member ? peopleReachedThrough(world, member) : [];
  // A member’s new phone number may still belong to a stranger’s account. Their email address then shows who they are.
  const reachedMembers = [...relatives, ...membersWithDetails(session, person)];
  const namesake = reachedMembers.find(({ userAccountId }) =>
    mayBeSamePerson(world.personIn(club, userAccountId) ?? {}, person),
  );
  if (namesake) return { kind: 'known', member: namesake };
  if (!member) return { kind: 'owner' };
  if (isEnteredByClub(world, member)) return { kind: 'shared', member };
  // People who import a list type their own address for children who have none.
  if (owner.userAccountId === userId) return { kind: 'unreachable', member };

  // Guardians can read everything about a child. So coaches can’t name them, and the owner mustn’t be the same person
  // under another name.
  const birthday = normalisedBirthday(person.dob);
  const isOtherPerson = !!birthday && birthday !== normalisedBirthday(owner.dob);
  const canBeGuardian = !member.waiting && isAdult(ageOf(owner.dob));
  const isLinked = rights.canEditAllDetails && isOtherPerson && canBeGuardian;
  return { kind: isLinked ? 'dependant' : 'taken', member };
}

/** A member, their dependants, and everybody else whom the club has entered with the same address or number. */
function peopleReachedThrough(world: World, { club, userAccountId }: Member): Member[] {
  const account = world.accounts.get(userAccountId);
  const ownAddresses = account ? addressesAndNumbersOf(account) : [];
  return world.members(club).filter((member) => {
    const isFamily = member.userAccountId === userAccountId || member.guardianIds.includes(userAccountId);
    return isFamily || isReachedWith(world, member, ownAddresses);
  });
}

/** The members whom the club reaches with this email address or phone number. */
function membersWithDetails(
  { world, club }: Session,
  { email = '', mobileNumber = '' }: EnteredDetails,
): Member[] {
  const addresses = [email.trim().toLowerCase(), plainPhoneNumber(mobileNumber)].filter(Boolean);
  return world.members(club).filter((member) => isReachedWith(world, member, addresses));
}

function isReachedWith(
  world: World,
  { club, userAccountId }: Member,
  addressesAndNumbers: readonly string[],
): boolean {
  const person = world.personIn(club, userAccountId);
  return !!person && addressesAndNumbersOf(person).some((one) => addressesAndNumbers.includes(one));
}

/**
 * The club has typed another address for somebody whom it has entered. They get the place that they would have if it
 * had entered them with this address. Otherwise, its owner couldn’t open the club. Returns undefined if they stay where
 * they are.
 */
export function moveToNewAddress(
  session: Session,
  member: Member,
  person: Described,
  email: string,
): Member | undefined {
  const { world, club } = session;
  const { userAccountId, detailsTypedByClub } = member;
  const owner = accountWithEmail(world, email.toLowerCase());
  const isInRightPlace = owner
    ? owner.userAccountId === userAccountId
    : !detailsTypedByClub && !findNextInPlace(world, member);
  if (isInRightPlace) return undefined;

  const { kind, member: guardian } = findPlace(session, person, owner);
  const isRemoved = !!owner && wasRemoved(world, club, owner.userAccountId);
  const isChild = !isAdult(ageOf(person.dob));
  const isDependant = kind === 'dependant' && isChild && !member.guardianIds.length;
  const canMove = !isRemoved && (kind === 'owner' || kind === 'shared' || isDependant);
  refuseUnless(canMove || !detailsTypedByClub, 'Somebody else has this email address');
  if (!canMove) return undefined;

  const record = detailsTypedByClub ?? (world.accounts.get(userAccountId) as Account);
  const account =
    kind === 'owner'
      ? (owner ?? world.addAccount({ ...withoutAddress(record), email }))
      : world.addAccount(withoutAddress(record));
  member.detailsTypedByClub = isDependant ? undefined : { ...record, email };
  delete member.invitedAddresses;
  delete member.confirmedAddresses;
  const movedMember = moveToExistingAccount(session, member, account.userAccountId);
  handOnPlace(session, member);
  if (isDependant && guardian) {
    movedMember.namedGuardianIds = [guardian.userAccountId];
    connectGuardian(session, movedMember, guardian);
  }
  return movedMember;
}

/** Adds the new guardian to the child’s teams, and tells those who have to know. */
export function connectGuardian(session: Session, child: Member, guardian: Member): void {
  addGuardiansToAllTeams(session.world, child);
  reportFirstGuardian(session, child, guardian.userAccountId);
  pushMember(session, 'activateUser', guardian, [guardian.userAccountId]);
}

/** Moves somebody whom the club has entered to the account whose owner reads their messages. */
export function moveToExistingAccount(session: Session, entry: Member, userAccountId: number): Member {
  const duplicate = new Contacts(session.world, session.club).contactOf(entry);
  const record = entry.detailsTypedByClub;
  const member = moveMember(session, entry, userAccountId, {
    detailsTypedByClub: record && { ...record, userAccountId },
  });
  // Other members’ devices still show the previous entry. It has no name, because this person hasn’t left the club.
  const names = { firstName: '', lastName: '', fullName: '' };
  removeFromClub(session, { ...duplicate, ...names, email: '', mobiles: [], dob: '' });
  return member;
}

/**
 * A parent opens the club in the place of the first child that was entered with their address. If the club removes this
 * child, a brother or sister takes the place. Otherwise, the parent couldn’t open the club any more.
 */
export function handOnPlace(session: Session, removed: Member): void {
  const { world } = session;
  const account = world.accounts.get(removed.userAccountId) as Account;
  const hadOpenedClub = !removed.detailsTypedByClub && account.registered !== -1;
  const next = findNextInPlace(world, removed);
  if (hadOpenedClub || !next) return;

  const { firstName, lastName, dob } = next.detailsTypedByClub as Account;
  if (account.registered === -1) {
    Object.assign(account, { firstName, lastName, dob });
  }
  moveToExistingAccount(session, next, account.userAccountId);
}

const findNextInPlace = (world: World, member: Member): Member | undefined =>
  peopleReachedThrough(world, member).find(
    ({ userAccountId, detailsTypedByClub }) => detailsTypedByClub && !canSignIn(world, userAccountId),
  );
