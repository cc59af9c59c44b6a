import { ageOf, isAdult } from '@common/members';
import { isOfficer } from '@common/rights';
import type { MembersCenterMethods } from '@common/wire/members-center';
import { removeFromClub } from '../contacts/members';
import { member } from '../contacts/record-access';
import { MemberView, pushMember } from '../contacts/records';
import { addGuardiansToAllTeams, removeFormerGuardian } from '../contacts/roles';
import { directoryOf } from '../contacts/state';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { removeMonthlyPayer } from '../payments/accounts/monthly-payment';

export const familyHandlers: Handlers<MembersCenterMethods> = {
  addUserRelation: ({ guardianUserId, dependantUserId, guardian, relationshipType }, session) => {
    const { world } = session;
    const [adult, child] = findGuardianAndDependant(session, guardianUserId, dependantUserId);
    refuseUnless(adult !== child, 'Nobody can be their own relative');
    const [guardianId, childId] = [adult.userAccountId, child.userAccountId];
    const isReversed =
      adult.guardianIds.includes(childId) || otherRelativesOf(session, adult.addressId).has(childId);
    refuseUnless(!isReversed, 'These two people are already linked the other way round');
    refuseUnless(relationshipType.trim(), 'Please say how they are related');
    const isChild = !isAdult(ageOf(world.familyRecordOf(session.club, guardianId)?.dob));
    refuseUnless(!guardian || !isChild, 'Only an adult can answer for somebody');
    const wasGuardian = child.guardianIds.includes(guardianId);
    // If only the name of the relationship changes, the person stays a guardian.
    if (guardian !== wasGuardian) {
      removeFamilyLink(session, guardianId, child);
    }
    if (guardian) {
      if (!wasGuardian) {
        child.guardianIds = [...child.guardianIds, guardianId];
      }
      addGuardiansToAllTeams(world, child);
    } else {
      otherRelativesOf(session, child.addressId).add(guardianId);
      // Somebody who is no longer a guardian also leaves the chats of the child’s teams.
      if (wasGuardian) {
        removeFormerGuardian(session, guardianId, child);
      }
    }
    directoryOf(world).relationships.set(`${guardianId} ${childId}`, relationshipType.trim());
    const now = Date.now();
    adult.edited = now;
    child.edited = now;
    pushMember(session, 'activateUser', adult, [guardianId]);
    const view = new MemberView(session);
    return { guardian: view.member(adult), dependant: view.member(child) };
  },

  deleteUserRelation: ({ guardianUserId, dependantUserId }, session) => {
    const [adult, child] = findGuardianAndDependant(session, guardianUserId, dependantUserId);
    const deleted = removeFamilyLink(session, adult.userAccountId, child);
    if (!deleted) return { deleted };

    const now = Date.now();
    adult.edited = now;
    child.edited = now;
    const contact = new MemberView(session).contacts.contactOf(adult);
    const isOnTeam = adult.roles.some(({ teamId }) => session.world.teams.has(teamId));
    const isNeeded = isOnTeam || isOfficer(contact) || Object.keys(contact.dependants).length;
    if (!isNeeded && adult.userAccountId !== session.userId) {
      removeFromClub(session, contact);
    } else {
      removeFormerGuardian(session, adult.userAccountId, child);
      pushMember(session, 'activateUser', adult, [adult.userAccountId]);
    }
    return { deleted };
  },
};

/** Opens both members. Guardians can read everything about a child, so only certain administrators may do this. */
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

/** The relatives of a member who aren’t guardians. */
function otherRelativesOf({ world }: Session, addressId: number): Set<number> {
  const { relatives } = directoryOf(world);
  const known = relatives.get(addressId) ?? new Set<number>();
  relatives.set(addressId, known);
  return known;
}

function removeFamilyLink(
  session: Session,
  guardianUserId: number,
  child: ReturnType<typeof findGuardianAndDependant>[1],
): boolean {
  const others = child.guardianIds.filter((id) => id !== guardianUserId);
  const wasGuardian = others.length < child.guardianIds.length;
  child.guardianIds = others;
  if (wasGuardian) {
    removeMonthlyPayer(session.world, child, guardianUserId);
  }
  return otherRelativesOf(session, child.addressId).delete(guardianUserId) || wasGuardian;
}
