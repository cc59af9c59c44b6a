/*
 * Decides whether a comment on a post is public or belongs to a private discussion, and tells the
 * people in that discussion about it. A discussion is either found by its id or created from the
 * tagged members, and lives on the feed entry next to the post. Either way, it passes the check
 * that protects children before it is returned. The comment itself is not added here, so a new
 * discussion comes back empty.
 */
import type { NewsfeedComment, NewsfeedMethods } from '@common/wire/newsfeed';
import { chatsOf } from '../chats/state';
import { acceptedMembersAmong } from '../contacts/record-access';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { refuseToBeAloneWithChild } from '../protection/adults-and-children';
import { canReach, hasBlocked } from '../protection/blocked-people';
import { isMissingId, matchesId } from '../record-access';
import { type FeedEntry, participantsOf, type StoredDiscussion } from './feed';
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
  // A discussion id takes precedence: members tagged in the same request are then ignored, so
  // nobody joins an existing discussion this way.
  if (!isMissingId(discussionId)) {
    const discussion = entry.discussions?.find((candidate) =>
      matchesId(discussionId, candidate.discussionId),
    );
    const isInDiscussion = !!discussion?.userAccountIds.includes(session.userId);
    // The text is the same whether the discussion doesn’t exist below this post or the person
    // isn’t in it, so the answer doesn’t reveal which.
    refuseUnless(discussion && isInDiscussion, 'You are not in this discussion');
    refuseToDiscussAloneWithChild(session, discussion);
    return discussion;
  }
  if (!taggedUserAccountIds.length) return undefined;

  const { world, club, userId } = session;
  const taggedMembers = acceptedMembersAmong(session, taggedUserAccountIds);
  // Repeated tags count once: [7, 7, 9] has to give two members. If 9 is not an accepted member,
  // only one is found, and the whole request is refused rather than quietly leaving somebody out.
  const areAllFound = taggedMembers.length === new Set(taggedUserAccountIds).size;
  refuseUnless(areAllFound, 'We can’t find this member');
  const taggedIds = taggedMembers.map(({ userAccountId }) => userAccountId);
  const willingIds = taggedIds.filter((id) => !hasBlocked(world, id, userId));
  // If everybody has blocked the author, the author alone sees the discussion, as in a chat with somebody who has
  // blocked them.
  const memberIds = [userId, ...(willingIds.length ? willingIds : taggedIds)];
  const newDiscussion: StoredDiscussion = {
    discussionId: world.nextId('discussion'),
    userAccountIds: chatsOf(world).guardians.withGuardians(club, memberIds, { isByChoice: true }),
    postItemId,
    comments: [],
  };
  // Has to come before the discussion is stored. Otherwise, a refused one would remain on the
  // entry.
  refuseToDiscussAloneWithChild(session, newDiscussion);
  entry.discussions = [...(entry.discussions ?? []), newDiscussion];
  return newDiscussion;
}

function refuseToDiscussAloneWithChild(
  session: Session,
  { userAccountIds, comments }: StoredDiscussion,
): void {
  const { world, club, userId } = session;
  // One comment by a child is enough, wherever it stands in the discussion. A new discussion has
  // no comments, so it never counts as begun by a child.
  const isFromChild = ({ creatorId }: NewsfeedComment) => chatsOf(world).guardians.isChild(club, creatorId);
  refuseToBeAloneWithChild(
    { world, userId },
    { club, readerIds: userAccountIds, isBegunByChild: () => comments.some(isFromChild) },
  );
}

/**
 * Notifies the members of a private discussion of a new comment, unless they still have an unread notification about
 * this discussion.
 */
export function notifyDiscussionMembers(
  { world, club, userId: authorId }: Session,
  newsfeedPostId: number,
  discussion: StoredDiscussion,
): void {
  const { discussionId, userAccountIds } = discussion;
  const notifications = notificationsOf(world);
  // Several comments in a row thus lead to one notification. Once it has been viewed, the next
  // comment creates a new one.
  const hasUnreadNotification = (id: number) =>
    notifications
      .visibleFor(id)
      .some(
        ({ comment, interactionType, viewedMillis }) =>
          comment?.discussionId === discussionId && interactionType.name === 'discussed' && !viewedMillis,
      );
  const participants = participantsOf(world, club, discussion);
  const content = { contentType: 'NewsfeedComment', comment: { newsfeedPostId, discussionId } };
  for (const id of userAccountIds) {
    // Authors are not told about their own comments, nor are people whom the author can’t reach
    // because of a block.
    const isReader = id !== authorId && canReach(world, participants, authorId, id);
    if (isReader && !hasUnreadNotification(id)) {
      notifications.add(id, club, 'discussed', [authorId], Date.now(), content);
    }
  }
}
