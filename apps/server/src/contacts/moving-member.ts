import { chatsOf } from '../chats/state';
import { inviteToFutureEvents } from '../events/joining-team';
import { calendarOf } from '../events/state';
import type { Session } from '../handlers';
import { moveInvoicesToMember } from '../payments/invoices/handing-on';
import { copyAnswers } from '../registration/questions';
import type { Member } from '../world';
import { Contacts } from './records';
import { directoryOf } from './state';

/**
 * Gives a member’s place in the club to another account, with everything that belongs to it: the teams, events, chats,
 * answers, payments and family. `changes` are fields in which the new place differs.
 */
export function moveMember(
  session: Session,
  member: Member,
  newId: number,
  changes: Partial<Omit<Member, 'guardianIds'>> = {},
): Member {
  const { world, club } = session;
  const { userAccountId: previousId } = member;
  storeRelationships(session, member, newId);
  calendarOf(world, club).moveInvitations(previousId, newId);
  world.leaveClub(club, previousId);
  const newMember = world.joinClub(club, newId, {
    ...member,
    ...changes,
    userAccountId: newId,
    edited: Date.now(),
  });
  replaceInFamilies(session, previousId, newId);

  const teamIds = newMember.roles.map(({ teamId }) => teamId);
  inviteToFutureEvents(world, newMember, teamIds);
  chatsOf(world).updateTeamChats(newMember, teamIds);
  copyAnswers(session, previousId, newId);
  moveInvoicesToMember(session, previousId, newId);
  return newMember;
}

/**
 * Replaces a member’s previous account by the new one, wherever the member is somebody’s guardian, relative or payer.
 */
function replaceInFamilies({ world, club }: Session, previousId: number, newId: number): void {
  const { addresses, relatives } = directoryOf(world);
  const currentIdOf = (userId: number) => (userId === previousId ? newId : userId);
  for (const member of world.members(club)) {
    const { addressId } = member;
    member.namedGuardianIds = member.namedGuardianIds.map(currentIdOf);
    const relativeIds = relatives.get(addressId);
    if (relativeIds) {
      relatives.set(addressId, new Set([...relativeIds].map(currentIdOf)));
    }
    const address = addresses.get(addressId);
    if (address?.autoPayerId === previousId) {
      // The new account hasn’t agreed to any monthly payment yet.
      addresses.set(addressId, { ...address, autoPayerId: newId, autoPayAgreed: null });
    }
  }
}

/**
 * Stores the member’s relationships, such as “Mother”, for the new account. Otherwise, the gender in the new account
 * would decide.
 */
function storeRelationships({ world, club }: Session, member: Member, newId: number): void {
  const { relationships } = directoryOf(world);
  const { dependants, guardians, addressBookId } = new Contacts(world, club).contactOf(member);
  for (const [childId, relation] of Object.entries(dependants[addressBookId] ?? {})) {
    if (relation?.relationshipType) {
      relationships.set(`${newId} ${childId}`, relation.relationshipType);
    }
  }
  for (const [guardianId, relation] of Object.entries(guardians[addressBookId] ?? {})) {
    if (relation?.relationshipType) {
      relationships.set(`${guardianId} ${newId}`, relation.relationshipType);
    }
  }
}
