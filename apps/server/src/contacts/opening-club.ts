import { ageOf, isAdult, normalisedBirthday } from '@common/members';
import { type Described, mayBeSamePerson } from '@common/same-person';
import { refuseUnless, type Session } from '../handlers';
import { wasRemoved } from '../protection/removed-people';
import { removeTextAnswers } from '../registration/questions';
import { isEnteredByClub } from '../registration/team-requests';
import {
  accountWithEmail,
  addressesAndNumbersOf,
  isGuardianConfirmedByOtherClub,
  plainPhoneNumber,
} from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { administratorIdsOf } from './administrators';
import { canSignIn, peopleEnteredWithAddressOf } from './entered-people';
import { addGuardiansToAllTeams } from './joining-team';
import { removeFromClub } from './leaving-club';
import { moveMember } from './moving-member';
import { askToConfirmGuardian } from './new-guardians';
import { confirmChildMembership, storePersonalDetails } from './profiles';
import { Contacts, pushMember } from './records';
import { addressFieldsFromFormerMembership, directoryOf, restoreFirstJoined } from './state';
import { storeAddressFields } from './stored-address';
import { reportFirstGuardian, reportOtherName } from './wrong-addresses';

// Clubs often enter a child with the address of a parent. So an address says whom the club can reach, and not who the
// member is. This file decides who is entered, and who they are to the address’s owner.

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

/** What people say about themselves when they open a club for the first time. */
interface OwnDetails extends Described {
  gender?: string;
  answersForEnteredPerson?: boolean;
}

/**
 * Records that the signed-in person has opened the club. From now on, the club sees their real details, and they look
 * after everybody else whom it has entered with their address. Returns true if this includes the person in whose place
 * they were, so that they have a new one.
 */
export function openClub(session: Session, ownDetails: OwnDetails): boolean {
  const { world, club, member, user, pass } = session;
  // A link can be passed on. So its use doesn’t prove that the invited person has opened the club.
  const isSignedIn = !pass;
  if (!isSignedIn) return false;

  if (!isEnteredByClub(world, member)) {
    recordClubOpened(session);
    return false;
  }

  const isOwnEntry = ({ userAccountId }: Member) =>
    mayBeSamePerson(world.personIn(club, userAccountId) ?? {}, ownDetails);
  const others = peopleEnteredWithAddressOf(world, member);
  const otherEntry = isOwnEntry(member) ? undefined : others.find(isOwnEntry);
  const isInOthersPlace = !!ownDetails.answersForEnteredPerson || !!otherEntry;
  const canAnswerForOthers = isAdult(ageOf(normalisedBirthday(ownDetails.dob) || user.dob));
  refuseUnless(!isInOthersPlace || canAnswerForOthers, 'Only an adult can answer for somebody');

  const dependants = others.filter((other) => other !== otherEntry);
  if (isInOthersPlace) {
    dependants.push(moveToOwnAccount(session, member));
    joinInOwnName(session, otherEntry, member);
    // The account may still have the name of the entered person.
    const { firstName, lastName, dob, gender } = ownDetails;
    storePersonalDetails(session, session.member, { firstName, lastName, dob, gender });
  } else {
    reportOtherName(session, member, world.personIn(club, member.userAccountId) ?? {}, ownDetails);
  }
  recordClubOpened(session);
  if (canAnswerForOthers) {
    // Until the club accepts the guardian, it still reaches its members with the address that it has typed.
    const isWaiting = !!session.member.waiting;
    lookAfter(session, isWaiting ? dependants.filter(({ waiting }) => waiting) : dependants);
  }
  return isInOthersPlace;
}

/** Gives somebody an account of their own whom the club has entered in the place of the signed-in person. */
function moveToOwnAccount(session: Session, member: Member): Member {
  const { world, club, userId } = session;
  const children = world.members(club).filter(({ namedGuardianIds }) => namedGuardianIds.includes(userId));
  const record = member.detailsTypedByClub ?? (world.accounts.get(member.userAccountId) as Account);
  const account = world.addAccount(withoutAddress(record));
  const { userAccountId } = account;
  const movedMember = moveMember(session, member, userAccountId, {
    detailsTypedByClub: { ...record, userAccountId },
    confirmedAddresses: undefined,
  });
  // The signed-in person may have registered other children in the meantime.
  for (const child of children) {
    child.namedGuardianIds = child.namedGuardianIds.map((id) => (id === userAccountId ? userId : id));
  }
  // Administrators’ devices load people whom they don’t know yet only after this push.
  world.push('registration', club, { userAccountId, players: [] }, administratorIdsOf(session));
  // Somebody who was a member before still has their own answers. All others are about the person who is moved.
  const wasMemberBefore = directoryOf(world).formerMembers.get(club)?.has(userId);
  removeTextAnswers(session, wasMemberBefore ? userAccountId : userId);
  return movedMember;
}

/** What a club has typed about somebody whom it reaches through another person. Nobody can sign in with it. */
export function withoutAddress(person: Described & Partial<Account>) {
  const { firstName = '', lastName = '', dob, gender, occupation, countryId, countryName } = person;
  const details = { firstName, lastName, dob: dob ?? '', gender, occupation, countryId, countryName };
  return { ...details, email: '', registered: -1, lastActive: -1 };
}

/**
 * Adds the signed-in person to the club. If it has entered them, too, this is their place. Otherwise they join as the
 * guardian of others.
 */
function joinInOwnName(session: Session, ownEntry: Member | undefined, { waiting }: Member): void {
  const { world, club, userId } = session;
  if (ownEntry) {
    moveToExistingAccount(session, ownEntry, userId);
    return;
  }

  const hasToWait = wasRemoved(world, club, userId);
  const member = world.joinClub(club, userId, {
    waiting: hasToWait ? { since: Date.now(), teamId: 0, message: '' } : waiting,
  });
  restoreFirstJoined(world, member);
  const address = addressFieldsFromFormerMembership(world, club, userId);
  directoryOf(world).addresses.set(member.addressId, address);
}

/** Moves somebody whom the club has entered to the account whose owner reads their messages. */
function moveToExistingAccount(session: Session, entry: Member, userAccountId: number): Member {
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

/** Makes the signed-in person the guardian of people whom the club has entered with their address. */
export function lookAfter(session: Session, dependants: readonly Member[]): void {
  const { world, userId, member } = session;
  for (const dependant of dependants) {
    const { addressId, detailsTypedByClub, guardianIds, namedGuardianIds } = dependant;
    Object.assign(
      world.accounts.get(dependant.userAccountId) as Account,
      detailsTypedByClub && withoutAddress(detailsTypedByClub),
    );
    delete dependant.detailsTypedByClub;
    // Children may never log in, so they are active at once.
    storeAddressFields(session, dependant, { contactAccount: false, inactive: -1 });
    const hasOtherGuardian = guardianIds.length > 0 && !guardianIds.includes(userId);
    if (hasOtherGuardian) {
      const { relatives } = directoryOf(world);
      relatives.set(addressId, new Set([...(relatives.get(addressId) ?? []), userId]));
      askToConfirmGuardian(session, dependant, userId);
    } else {
      dependant.namedGuardianIds = [...new Set([...namedGuardianIds, userId])];
      addGuardiansToAllTeams(world, dependant);
      if (!member.waiting) {
        reportFirstGuardian(session, dependant, userId);
      }
    }
    pushToAdministrators(session, dependant);
  }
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

  const { kind } = findPlace(session, person, owner);
  const isRemoved = !!owner && wasRemoved(world, club, owner.userAccountId);
  const canMove = !isRemoved && (kind === 'owner' || kind === 'shared');
  refuseUnless(canMove || !detailsTypedByClub, 'Somebody else has this email address');
  if (!canMove) return undefined;

  const record = detailsTypedByClub ?? (world.accounts.get(userAccountId) as Account);
  const isOwner = kind === 'owner';
  const account =
    (isOwner && owner) || world.addAccount({ ...withoutAddress(record), ...(isOwner && { email }) });
  member.detailsTypedByClub = { ...record, email };
  delete member.invitedAddresses;
  delete member.confirmedAddresses;
  const movedMember = moveToExistingAccount(session, member, account.userAccountId);
  handOnPlace(session, member);
  return movedMember;
}

/**
 * Stores that the signed-in person has opened the club. If the club had entered this person’s children, too, their
 * memberships are now confirmed.
 */
export function recordClubOpened(session: Session): void {
  const { world, club, userId } = session;
  const membersWithNewDetails = world.recordClubOpened(club, userId);
  const confirmedChildren = world
    .members(club)
    .filter((child) => child.detailsTypedByClub && isGuardianConfirmedByOtherClub(world, child, userId));
  for (const child of confirmedChildren) {
    confirmChildMembership(session, child);
  }
  for (const member of [...membersWithNewDetails, ...confirmedChildren]) {
    pushToAdministrators(session, member);
  }
}

/** Shows the member to administrators at once, without a reload. */
export function pushToAdministrators(session: Session, member: Member): void {
  pushMember(session, 'activateUser', member, administratorIdsOf(session));
}
