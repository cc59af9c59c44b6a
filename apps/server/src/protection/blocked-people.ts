import { refuseUnless, type Session } from '../handlers';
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
 * Refuses an email or notification to a single person who has blocked the sender. Messages to several people are about
 * the club, so everybody gets them. The refusal doesn’t say that the sender is blocked, who may be angry about it.
 */
export function refuseToWriteToBlockingMember(
  { world, club, userId }: Pick<Session, 'world' | 'club' | 'userId'>,
  receiverIds: readonly number[],
): void {
  const [receiverId = 0, ...otherReceiverIds] = receiverIds;
  const { firstName = '' } = world.personIn(club, receiverId) ?? {};
  refuseUnless(
    otherReceiverIds.length > 0 || !hasBlocked(world, receiverId, userId),
    `You can’t write to ${firstName} here. If it’s about the club, please ask another coach or officer to do it.`,
  );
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
