import type { NewsfeedMethods } from '@common/wire/newsfeed';
import { insist, type Session } from '../handlers';
import type { Entry, StoredDiscussion } from './feed';
import { notificationsOf } from './notifications';

/** Where a comment belongs that isn't for everybody: a discussion that is there, or a new one with those tagged. */
export function discussionFor(
  { discussionId, taggedUserAccountIds: tagged = [], postItemId }: NewsfeedMethods['postComment']['request'],
  entry: Entry,
  { world, club, userId }: Session,
): StoredDiscussion | undefined {
  const discussions = (entry.discussions ??= []);
  if (discussionId) {
    const known = discussions.find((one) => one.discussionId === discussionId);
    insist(known?.userAccountIds.includes(userId), 'You are not in this discussion');
    return known;
  }
  if (!tagged.length) return undefined;
  const members = [...new Set(tagged)].map((id) => world.membership(club, id));
  insist(
    members.every((member) => member && !member.waiting),
    'There is no such member',
  );
  // As in the chats, nobody talks to children behind their guardians' backs.
  const guardians = members.flatMap((member) => member?.guardianIds ?? []);
  const started = {
    discussionId: world.nextId('discussion'),
    userAccountIds: [...new Set([userId, ...tagged, ...guardians])],
    postItemId,
    comments: [],
  };
  discussions.push(started);
  return started;
}

/** Once, until they have looked. */
export function tellOfDiscussion(
  { world, club, userId }: Session,
  newsfeedPostId: number,
  { discussionId, userAccountIds }: StoredDiscussion,
): void {
  const notifications = notificationsOf(world);
  const about = { contentType: 'NewsfeedComment', comment: { newsfeedPostId, discussionId } };
  for (const id of userAccountIds) {
    const knows = notifications
      .of(id)
      .some(({ comment, viewedMillis }) => comment?.discussionId === discussionId && !viewedMillis);
    if (id !== userId && !knows) notifications.add(id, club, 'discussed', [userId], Date.now(), about);
  }
}
