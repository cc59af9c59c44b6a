import type { ConversationKey, PollQuestion } from '@common/wire/chats';
import type { Method, Push } from '@common/wire/wire';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { isInChat, type Chat, type ChatMember, type Chats, type StoredMessage } from './chats';
import { chatsOf } from './state';

/** A conversation, together with the place that the signed-in person has in it. */
export interface ChatAccess {
  chats: Chats;
  chat: Chat;
  ownMember: ChatMember;
}

type Key = WithUntrustedIds<Partial<ConversationKey>>;

function accessTo(session: Session, conversationId: number): ChatAccess | undefined {
  const chats = chatsOf(session.world);
  const chat = chats.all.get(conversationId);
  const own = chat?.members.find(({ userAccountId }) => userAccountId === session.userId);
  return chat && own && { chats, chat, ownMember: own };
}

/**
 * Opens a conversation. People who have left may still read what was written before. Only those who take part may write
 * and change things.
 */
const conversation = defineRecordAccess(
  'conversation',
  accessTo,
  ({ userId }, { chats, chat }) => !chats.isClosedFor(chat, userId),
  { change: [(_, { ownMember }) => isInChat(ownMember), 'You are no longer in this conversation'] },
);

const opened =
  <Right extends 'see' | 'change'>(right: Right) =>
  (asked: Key, session: Session) => {
    const access = conversation(session, asked.conversationId, right);
    const { conversationHash } = asked;
    const isIt = !conversationHash || conversationHash === access.chat.record.conversationHash;
    refuseUnless(isIt, 'We can’t find this conversation');
    return access;
  };
export const openToRead = opened('see');
export const openToWrite = opened('change');

interface Said {
  access: ChatAccess;
  message: StoredMessage;
}

/** Finds a message that the person may read, in any of their conversations. */
function findMessage(session: Session, isIt: (message: StoredMessage) => boolean): Said | undefined {
  const { world, userId } = session;
  const chats = chatsOf(world);
  for (const chat of chats.visibleTo(userId)) {
    const message = chats.messagesVisibleTo(chat, userId).find(isIt);
    const access = message && accessTo(session, chat.record.conversationId);
    if (access) return { access, message };
  }
  return undefined;
}

export const message = defineRecordAccess(
  'message',
  (session, id) => findMessage(session, ({ conversationMessageId }) => conversationMessageId === id),
  () => true,
  {
    ask: [
      ({ userId }, { access, message: { userAccountId } }) =>
        isInChat(access.ownMember) && userAccountId === userId,
      'Only who sent the message can ask in it',
    ],
  },
);

/**
 * Opens a poll, which belongs to the message with its question. If that message was sent to many people, all copies
 * share the poll.
 */
export const poll = defineRecordAccess(
  'poll',
  (session, id): (Said & { question: PollQuestion }) | undefined => {
    const question = chatsOf(session.world).polls.get(id);
    const { broadcasts } = chatsOf(session.world);
    const said = findMessage(session, ({ resourceTags = [], broadcastConversationMessageId = 0 }) =>
      [...resourceTags, ...(broadcasts.get(broadcastConversationMessageId)?.resourceTags ?? [])].some(
        ({ targetType, targetId }) => targetType === 'POLL_QUESTION' && targetId === id,
      ),
    );
    return question && said && { ...said, question };
  },
  () => true,
  { answer: [(_, { access }) => isInChat(access.ownMember), 'You are no longer in this conversation'] },
);

/** Sends a push to everybody who takes part in a conversation. The connection that sent the request doesn’t get it. */
export function pushToChat<M extends Method>(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  session: Session,
  method: M,
  data: (userId: number) => Push<M>,
): void {
  for (const member of chat.members) {
    const { userAccountId } = member;
    if (!isInChat(member) || chats.isBlockedBy(chat, userAccountId) || chats.isClosedFor(chat, userAccountId))
      continue;
    session.push(method, data(userAccountId), [userAccountId]);
  }
}
