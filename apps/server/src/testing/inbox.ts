import { chatsOf } from '../chats/state';
import { feedOf, postFor } from '../newsfeed/feed';
import { notificationsOf } from '../newsfeed/notifications';
import type { World } from '../world';

/**
 * Creates a function that says whether somebody has received a text in any way: in chats, posts and notifications of the
 * club “saltmarsh”, by email, or with a push to a device.
 */
export function inboxReader(world: World) {
  const pushes: { userIds?: readonly number[]; data?: unknown }[] = [];
  world.sendPush = (push) => pushes.push(push);
  return (name: string, text: string): boolean => {
    const { userAccountId, email } = world.personNamed(name);
    const member = world.membership('saltmarsh', userAccountId)!;
    const chats = chatsOf(world);
    const received = [
      chats
        .visibleTo(userAccountId)
        .map((chat) => [
          chats.show(chat, userAccountId),
          chats.visibility
            .messagesVisibleTo(chat, userAccountId)
            .map((message) => chats.showMessage(chat, message, userAccountId)),
        ]),
      [...feedOf(world).values()].map((entry) => postFor(world, member, entry)),
      notificationsOf(world).visibleFor(userAccountId),
      world.outbox.letters.filter(({ to }) => to === email),
      pushes.filter(({ userIds }) => userIds?.includes(userAccountId)),
    ];
    return JSON.stringify(received).includes(text);
  };
}
