import type { ConversationKey, ConversationUser } from '@common/wire/chats';
import type { Method, Push } from '@common/wire/wire';
import { insist, type Session } from '../handlers';
import { type Chat, type Chats, takesPart } from './chats';
import { chatsOf } from './state';

/** A conversation for one of its members, as they ask about it. */
export interface Access {
  chats: Chats;
  chat: Chat;
  own: ConversationUser;
}

/** Whoever is or was in a conversation may read what was written then. */
export function reading(asked: Partial<ConversationKey>, session: Session): Access {
  const chats = chatsOf(session.world);
  const chat = chats.all.get(asked.conversationId ?? 0);
  const own = chat?.members.find(({ userAccountId }) => userAccountId === session.userId);
  const { conversationHash } = asked;
  insist(
    chat &&
      own &&
      !chats.isShut(chat, session.userId) &&
      (!conversationHash || conversationHash === chat.record.conversationHash),
    'You are not in this conversation',
  );
  return { chats, chat, own };
}

/** Only who takes part may write and change. */
export function takingPart(asked: Partial<ConversationKey>, session: Session): Access {
  const access = reading(asked, session);
  insist(takesPart(access.own), 'You are no longer in this conversation');
  return access;
}

/** Tells those who take part, on all their devices but the one that asked. */
export function tell<M extends Method>(
  { chats, chat }: Pick<Access, 'chats' | 'chat'>,
  session: Session,
  method: M,
  data: (userId: number) => Push<M>,
): void {
  for (const member of chat.members) {
    const { userAccountId } = member;
    if (!takesPart(member) || chats.isBlocked(chat, userAccountId) || chats.isShut(chat, userAccountId))
      continue;
    session.push(method, data(userAccountId), [userAccountId]);
  }
}
