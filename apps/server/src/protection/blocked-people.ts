import type { World } from '../world';

/** The people in a chat, or in a private discussion about a post. */
export interface Participants {
  userIds: readonly number[];
  /** Returns the guardians who read along with a member. For adults, the list is empty. */
  guardianIdsOf: (userId: number) => readonly number[];
}

export function hasBlocked({ accounts }: World, userId: number, otherId: number): boolean {
  const blockedIds = accounts.get(userId)?.brivelSettings?.contactsFilter?.blockedUserAccountIds;
  return !!blockedIds?.includes(otherId);
}

/**
 * Whether a member of a conversation gets what another member writes there. Somebody who is blocked can only be read if
 * further people take part. Guardians who read along don’t count as such, and neither do the writer’s own children.
 */
export function canReach(
  world: World,
  { userIds, guardianIdsOf }: Participants,
  writerId: number,
  readerId: number,
): boolean {
  if (!hasBlocked(world, readerId, writerId)) return true;

  const guardianLists = userIds.map(guardianIdsOf);
  // A parent has to know what others write to the child, even if the parent has blocked them.
  const isProtectingChild = guardianLists.some((ids) => ids.includes(readerId) && !ids.includes(writerId));
  if (isProtectingChild) return true;

  const guardianIds = new Set(guardianLists.flat());
  return userIds.some((id) => {
    const isFurtherPerson = id !== writerId && id !== readerId && !guardianIds.has(id);
    return isFurtherPerson && !guardianIdsOf(id).includes(writerId) && !hasBlocked(world, readerId, id);
  });
}

/** Whether somebody has blocked everybody else in a conversation, apart from guardians who read along. */
export function hasBlockedAllOthers(world: World, participants: Participants, userId: number): boolean {
  const otherIds = participants.userIds.filter((id) => id !== userId);
  const isAnybodyBlocked = otherIds.some((id) => hasBlocked(world, userId, id));
  if (!isAnybodyBlocked) return false;

  const guardianIds = new Set(participants.userIds.flatMap(participants.guardianIdsOf));
  const unreadableIds = otherIds.filter((id) => !canReach(world, participants, id, userId));
  return (
    unreadableIds.length > 0 && otherIds.every((id) => guardianIds.has(id) || unreadableIds.includes(id))
  );
}
