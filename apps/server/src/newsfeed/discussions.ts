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
  {
    discussionId,
    taggedUserAccountIds: tagged = [],
  }: WithUntrustedIds<NewsfeedMethods['postComment']['request']>,
  entry: FeedEntry,
  postItemId: number,
  session: Session,
): StoredDiscussion | undefined {
  const { world, club, userId } = session;
  entry.discussions ??= [];
  const { discussions } = entry;
  if (!isMissingId(discussionId)) {
    const known = discussions.find((one) => matchesId(discussionId, one.discussionId));
    refuseUnless(known?.userAccountIds.includes(userId), 'You are not in this discussion');
    return known;
  }
  if (!tagged.length) return undefined;

  const members = acceptedMembersAmong(session, tagged).map(({ userAccountId }) => userAccountId);
  refuseUnless(members.length === new Set(tagged).size, 'We can’t find this member');
  const started = {
    discussionId: world.nextId('discussion'),
    // As in chats, the guardians of children read along.
    userAccountIds: chatsOf(world).withGuardians(club, [userId, ...members], true),
    postItemId,
    comments: [],
  };
  discussions.push(started);
  return started;
}

/**
 * Notifies the others of a new comment, but only once until they have read it. Members who have blocked its author get
 * nothing, unless they read along with their child.
 */
export function notifyDiscussionMembers(
  { world, club, userId }: Session,
  newsfeedPostId: number,
  { discussionId, userAccountIds }: StoredDiscussion,
): void {
  const notifications = notificationsOf(world);
  const about = { contentType: 'NewsfeedComment', comment: { newsfeedPostId, discussionId } };
  const hasBlockedAuthor = (id: number) =>
    !!world.accounts.get(id)?.brivelSettings?.contactsFilter?.blockedUserAccountIds?.includes(userId);
  const hasChildHere = (id: number) =>
    userAccountIds.some((other) => world.membership(club, other)?.guardianIds.includes(id));
  for (const id of userAccountIds) {
    const knows = notifications
      .visibleFor(id)
      .some(
        ({ comment, interactionType, viewedMillis }) =>
          comment?.discussionId === discussionId && interactionType.name === 'discussed' && !viewedMillis,
      );
    if (id !== userId && !knows && (!hasBlockedAuthor(id) || hasChildHere(id))) {
      notifications.add(id, club, 'discussed', [userId], Date.now(), about);
    }
  }
}
