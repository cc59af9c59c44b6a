import type { ConversationKey, PollQuestion } from '@common/wire/chats';
import type { Method, Push } from '@common/wire/wire';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { type Chat, type Chats, type KeptMember, type KeptMessage, takesPart } from './chats';
import { chatsOf } from './state';

/** A conversation, together with the place that the signed-in person has in it. */
export interface Access {
  chats: Chats;
  chat: Chat;
  own: KeptMember;
}

type Key = WithUntrustedIds<Partial<ConversationKey>>;

function accessTo(session: Session, conversationId: number): Access | undefined {
  const chats = chatsOf(session.world);
  const chat = chats.all.get(conversationId);
  const own = chat?.members.find(({ userAccountId }) => userAccountId === session.userId);
  return chat && own && { chats, chat, own };
}

/**
 * Opens a conversation. People who have left may still read what was written before. Only those who take part may write
 * and change things.
 */
const conversation = defineRecordAccess(
  'conversation',
  accessTo,
  ({ userId }, { chats, chat }) => !chats.isShut(chat, userId),
  { change: [(_, { own }) => takesPart(own), 'You are no longer in this conversation'] },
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
export const reading = opened('see');
export const takingPart = opened('change');

interface Said {
  access: Access;
  message: KeptMessage;
}

/** Finds a message that the person may read, in any of their conversations. */
function findMessage(session: Session, isIt: (message: KeptMessage) => boolean): Said | undefined {
  const { world, userId } = session;
  const chats = chatsOf(world);
  for (const chat of chats.of(userId)) {
    const message = chats.seenBy(chat, userId).find(isIt);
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
        takesPart(access.own) && userAccountId === userId,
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
    const { toMany } = chatsOf(session.world);
    const said = findMessage(session, ({ resourceTags = [], broadcastConversationMessageId = 0 }) =>
      [...resourceTags, ...(toMany.get(broadcastConversationMessageId)?.resourceTags ?? [])].some(
        ({ targetType, targetId }) => targetType === 'POLL_QUESTION' && targetId === id,
      ),
    );
    return question && said && { ...said, question };
  },
  () => true,
  { answer: [(_, { access }) => takesPart(access.own), 'You are no longer in this conversation'] },
);

/** Sends a push to everybody who takes part in a conversation. The connection that sent the request doesn’t get it. */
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
