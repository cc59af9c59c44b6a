import type { NewsfeedMethods } from '@common/wire/newsfeed';
import { chatsOf } from '../chats/state';
import { acceptedMembersAmong } from '../contacts/record-access';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import type { FeedEntry, StoredDiscussion } from './feed';
import { notificationsOf } from './notifications';

/**
 * Finds the private discussion to which a comment belongs, or starts one with the tagged members. Returns undefined if
 * the comment is for everybody.
 */
export function findOrStartDiscussion(
  request: WithUntrustedIds<NewsfeedMethods['postComment']['request']>,
  entry: FeedEntry,
  postItemId: number,
  session: Session,
): StoredDiscussion | undefined {
  const { discussionId, taggedUserAccountIds = [] } = request;
  if (!isMissingId(discussionId)) {
    const discussion = entry.discussions?.find((candidate) =>
      matchesId(discussionId, candidate.discussionId),
    );
    refuseUnless(discussion?.userAccountIds.includes(session.userId), 'You are not in this discussion');
    return discussion;
  }
  if (!taggedUserAccountIds.length) return undefined;

  const { world, club, userId } = session;
  const taggedMembers = acceptedMembersAmong(session, taggedUserAccountIds);
  const areAllFound = taggedMembers.length === new Set(taggedUserAccountIds).size;
  refuseUnless(areAllFound, 'We can’t find this member');
  const memberIds = [userId, ...taggedMembers.map(({ userAccountId }) => userAccountId)];
  const newDiscussion = {
    discussionId: world.nextId('discussion'),
    // As in chats, the guardians of children read along.
    userAccountIds: chatsOf(world).withGuardians(club, memberIds, true),
    postItemId,
    comments: [],
  };
  entry.discussions = [...(entry.discussions ?? []), newDiscussion];
  return newDiscussion;
}

/**
 * Notifies the members of a private discussion of a new comment, unless they still have an unread notification about
 * this discussion.
 */
export function notifyDiscussionMembers(
  { world, club, userId: authorId }: Session,
  newsfeedPostId: number,
  { discussionId, userAccountIds }: StoredDiscussion,
): void {
  const notifications = notificationsOf(world);
  const hasUnreadNotification = (id: number) =>
    notifications
      .visibleFor(id)
      .some(
        ({ comment, interactionType, viewedMillis }) =>
          comment?.discussionId === discussionId && interactionType.name === 'discussed' && !viewedMillis,
      );
  const hasBlockedAuthor = (id: number) =>
    !!world.accounts.get(id)?.brivelSettings?.contactsFilter?.blockedUserAccountIds?.includes(authorId);
  const hasChildInDiscussion = (id: number) =>
    userAccountIds.some((memberId) => world.membership(club, memberId)?.guardianIds.includes(id));

  const content = { contentType: 'NewsfeedComment', comment: { newsfeedPostId, discussionId } };
  for (const id of userAccountIds) {
    const isReader = id !== authorId && (!hasBlockedAuthor(id) || hasChildInDiscussion(id));
    if (isReader && !hasUnreadNotification(id)) {
      notifications.add(id, club, 'discussed', [authorId], Date.now(), content);
    }
  }
}
