import type { MembersCenterMethods } from '@common/wire/members-center';
import { removeMember, target } from '../contacts/members';
import { View } from '../contacts/records';
import { bringGuardiansToAll } from '../contacts/roles';
import { directoryOf } from '../contacts/state';
import { type Handlers, insist, type Session } from '../handlers';

export const familyHandlers: Handlers<MembersCenterMethods> = {
  addUserRelation: ({ guardianUserId, dependantUserId, guardian, relationshipType }, session) => {
    const { world } = session;
    const [adult, child] = both(session, guardianUserId, dependantUserId);
    insist(adult !== child, 'Nobody can be their own relative');
    const isReversed =
      adult.guardianIds.includes(dependantUserId) ||
      relativesOf(session, adult.addressId).has(dependantUserId);
    insist(!isReversed, 'These two are linked the other way round already');
    insist(relationshipType.trim(), 'Please say what they are to each other');
    unlink(session, guardianUserId, child);
    if (guardian) {
      child.guardianIds = [...child.guardianIds, guardianUserId];
      bringGuardiansToAll(world, child);
    }
    if (!guardian) relativesOf(session, child.addressId).add(guardianUserId);
    directoryOf(world).relationships.set(`${guardianUserId} ${dependantUserId}`, relationshipType.trim());
    adult.edited = child.edited = Date.now();
    const view = new View(session);
    return { guardian: view.member(adult), dependant: view.member(child) };
  },

  deleteUserRelation: ({ guardianUserId, dependantUserId }, session) => {
    const [adult, child] = both(session, guardianUserId, dependantUserId);
    const deleted = unlink(session, guardianUserId, child);
    if (!deleted) return { deleted };
    adult.edited = child.edited = Date.now();
    const { contact } = target(session, guardianUserId);
    const isNeeded = adult.roles.length || adult.administrator || Object.keys(contact.dependants).length;
    if (!isNeeded && guardianUserId !== session.userId) removeMember(session, contact);
    return { deleted };
  },
};

function both(session: Session, guardianUserId: number, dependantUserId: number) {
  insist(session.administrator, 'Only administrators may do this');
  return [target(session, guardianUserId).member, target(session, dependantUserId).member] as const;
}

/** Who is related to a member without answering for them. */
function relativesOf({ world }: Session, addressId: number): Set<number> {
  const { relatives } = directoryOf(world);
  const known = relatives.get(addressId) ?? new Set<number>();
  relatives.set(addressId, known);
  return known;
}

function unlink(session: Session, guardianUserId: number, child: ReturnType<typeof both>[1]): boolean {
  const others = child.guardianIds.filter((id) => id !== guardianUserId);
  const wasGuardian = others.length < child.guardianIds.length;
  child.guardianIds = others;
  return relativesOf(session, child.addressId).delete(guardianUserId) || wasGuardian;
}
