import { ageOf, isAdult, normalisedBirthday } from '@common/members';
import { type Described, mayBeSamePerson } from '@common/same-person';
import { refuseUnless, type Session } from '../handlers';
import { wasRemoved } from '../protection/removed-people';
import { removeTextAnswers } from '../registration/questions';
import { isEnteredByClub } from '../registration/team-requests';
import { isGuardianConfirmedByOtherClub } from '../sign-up/accounts';
import type { Account, Member } from '../world';
import { administratorIdsOf } from './administrators';
import { peopleEnteredWithAddressOf, withoutAddress } from './entered-people';
import { addGuardiansToAllTeams } from './joining-team';
import { moveMember } from './moving-member';
import { askToConfirmGuardian, reportNewClubToParents } from './new-guardians';
import { moveToExistingAccount } from './place-in-club';
import { confirmChildMembership, storePersonalDetails } from './profiles';
import { pushMember } from './records';
import { addressFieldsFromFormerMembership, directoryOf, restoreFirstJoined } from './state';
import { storeAddressFields } from './stored-address';
import { reportFirstGuardian, reportOtherName } from './wrong-addresses';

// Clubs often enter a child with the address of a parent. So the address’s owner says who they are when they open the club
// for the first time: the person whom the club has entered, or this person’s guardian.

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
 * Stores that the signed-in person has opened the club. If the club had entered this person’s children, too, their
 * memberships are now confirmed.
 */
export function recordClubOpened(session: Session): void {
  const { world, club, userId } = session;
  const membersWithNewDetails = world.recordClubOpened(club, userId);
  const isOpenedNow = membersWithNewDetails.includes(session.member);
  if (isOpenedNow) {
    reportNewClubToParents(session);
  }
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
