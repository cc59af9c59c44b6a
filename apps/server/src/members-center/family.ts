import { ageOf, isAdult } from '@common/members';
import { isOfficer } from '@common/rights';
import type { MembersCenterMethods } from '@common/wire/members-center';
import { refuseToRemoveOtherParent } from '../contacts/administrators';
import { addGuardiansToAllTeams } from '../contacts/joining-team';
import { removeFromClub } from '../contacts/leaving-club';
import { reportLostGuardian, reportNewGuardian, reportOwnGuardianship } from '../contacts/new-guardians';
import { member } from '../contacts/record-access';
import { MemberView, pushMember } from '../contacts/records';
import { removeFormerGuardian } from '../contacts/roles';
import { directoryOf } from '../contacts/state';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { removeMonthlyPayer } from '../payments/accounts/monthly-payment';

type FamilyMember = ReturnType<typeof findGuardianAndDependant>[number];

export const familyHandlers: Handlers<MembersCenterMethods> = {
  addUserRelation: ({ guardianUserId, dependantUserId, guardian: isGuardian, relationshipType }, session) => {
    const [guardian, dependant] = findGuardianAndDependant(session, guardianUserId, dependantUserId);
    refuseImpossibleLink(session, guardian, dependant, { isGuardian, relationshipType });
    saveFamilyLink(session, guardian, dependant, isGuardian);
    const linkKey = `${guardian.userAccountId} ${dependant.userAccountId}`;
    directoryOf(session.world).relationships.set(linkKey, relationshipType.trim());
    markAsEdited(guardian, dependant);
    pushMember(session, 'activateUser', guardian, [guardian.userAccountId]);
    const view = new MemberView(session);
    return { guardian: view.member(guardian), dependant: view.member(dependant) };
  },

  deleteUserRelation: ({ guardianUserId, dependantUserId }, session) => {
    const [guardian, dependant] = findGuardianAndDependant(session, guardianUserId, dependantUserId);
    const deleted = removeFamilyLink(session, guardian.userAccountId, dependant);
    if (!deleted) return { deleted };

    markAsEdited(guardian, dependant);
    const contact = new MemberView(session).contacts.contactOf(guardian);
    // Guardians are only on a team for their child, so this doesn’t keep them in the club.
    const isOnTeam = guardian.roles.some(
      ({ teamId, name }) => name !== 'Guardian' && session.world.teams.has(teamId),
    );
    const hasOtherDependants = Object.keys(contact.dependants).length > 0;
    const isNeededInClub = isOnTeam || isOfficer(contact) || hasOtherDependants;
    const isSender = guardian.userAccountId === session.userId;
    if (isNeededInClub || isSender) {
      removeFormerGuardian(session, guardian.userAccountId, dependant);
      pushMember(session, 'activateUser', guardian, [guardian.userAccountId]);
    } else {
      removeFromClub(session, contact);
    }
    return { deleted };
  },
};

/**
 * Finds the guardian and the dependant whom a request names. Guardians can read everything about a child, so only
 * certain administrators may link two people.
 */
function findGuardianAndDependant(
  session: Session,
  guardianUserId: UntrustedId,
  dependantUserId: UntrustedId,
) {
  return [
    member(session, guardianUserId, 'changeFamily'),
    member(session, dependantUserId, 'changeFamily'),
  ] as const;
}

function refuseImpossibleLink(
  session: Session,
  guardian: FamilyMember,
  dependant: FamilyMember,
  { isGuardian, relationshipType }: { isGuardian: boolean; relationshipType: string },
): void {
  refuseUnless(guardian !== dependant, 'Nobody can be their own relative');
  const isReversed =
    guardian.namedGuardianIds.includes(dependant.userAccountId) ||
    otherRelativesOf(session, guardian.addressId).has(dependant.userAccountId);
  refuseUnless(!isReversed, 'These two people are already linked the other way round');
  refuseUnless(relationshipType.trim(), 'Please say how they are related');
  const guardianRecord = session.world.familyRecordOf(session.club, guardian.userAccountId);
  const isGuardianAdult = isAdult(ageOf(guardianRecord?.dob));
  refuseUnless(!isGuardian || isGuardianAdult, 'Only an adult can answer for somebody');
}

/** Makes somebody a guardian of a dependant, or a relative who can’t act for the dependant. */
function saveFamilyLink(
  session: Session,
  { userAccountId }: FamilyMember,
  dependant: FamilyMember,
  isGuardian: boolean,
): void {
  const wasGuardian = dependant.namedGuardianIds.includes(userAccountId);
  // Keep the existing link if only the name of the relationship changes.
  if (isGuardian !== wasGuardian) {
    removeFamilyLink(session, userAccountId, dependant);
  }
  if (isGuardian) {
    if (!wasGuardian) {
      dependant.namedGuardianIds = [...dependant.namedGuardianIds, userAccountId];
    }
    addGuardiansToAllTeams(session.world, dependant);
    if (!wasGuardian) {
      reportNewGuardian(session, dependant, userAccountId);
      if (userAccountId === session.actingUserId) {
        reportOwnGuardianship(session, dependant, userAccountId);
      }
    }
    return;
  }

  otherRelativesOf(session, dependant.addressId).add(userAccountId);
  // Somebody who is no longer a guardian also leaves the chats of the child’s teams.
  if (wasGuardian) {
    removeFormerGuardian(session, userAccountId, dependant);
  }
}

function markAsEdited(...members: FamilyMember[]): void {
  const now = Date.now();
  for (const member of members) {
    member.edited = now;
  }
}

/** The relatives of a member who aren’t guardians. */
function otherRelativesOf({ world }: Session, addressId: number): Set<number> {
  const { relatives } = directoryOf(world);
  const relativeIds = relatives.get(addressId) ?? new Set<number>();
  relatives.set(addressId, relativeIds);
  return relativeIds;
}

/** Removes the link between a dependant and a guardian or relative. Returns false if there was none. */
function removeFamilyLink(session: Session, guardianUserId: number, dependant: FamilyMember): boolean {
  const otherGuardianIds = dependant.namedGuardianIds.filter((id) => id !== guardianUserId);
  const wasGuardian = otherGuardianIds.length < dependant.namedGuardianIds.length;
  if (wasGuardian && dependant.guardianIds.includes(session.actingUserId)) {
    refuseToRemoveOtherParent(session, guardianUserId);
  }
  dependant.namedGuardianIds = otherGuardianIds;
  if (wasGuardian) {
    removeMonthlyPayer(session.world, dependant, guardianUserId);
    reportLostGuardian(session, dependant, guardianUserId);
  }
  const wasOtherRelative = otherRelativesOf(session, dependant.addressId).delete(guardianUserId);
  return wasOtherRelative || wasGuardian;
}
