import { isDeletedMessage, isInConversation, wasMemberWhenSent } from '@common/conversations';
import type { ConversationKey, PollQuestion } from '@common/wire/chats';
import type { ResourceTag } from '@common/wire/media';
import type { Method, Push } from '@common/wire/wire';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { findMember, type Chat, type ChatMember, type StoredMessage } from './chat-records';
import type { Chats } from './chats';
import { chatsOf } from './state';

/** A conversation, and the signed-in person as one of its members. */
export interface ChatAccess {
  chats: Chats;
  chat: Chat;
  ownMember: ChatMember;
}

type ConversationRequest = WithUntrustedIds<Partial<ConversationKey>>;

function findOwnChat(session: Session, conversationId: number): ChatAccess | undefined {
  const chats = chatsOf(session.world);
  const chat = chats.all.get(conversationId);
  const ownMember = chat && findMember(chat, session.userId);
  return ownMember ? { chats, chat, ownMember } : undefined;
}

/**
 * Finds the conversation that a request names. People who have left the conversation can still read the messages from
 * before, but they can’t write or change anything.
 */
const conversation = defineRecordAccess(
  'conversation',
  findOwnChat,
  ({ userId }, { chats, chat }) => !chats.visibility.isClosedFor(chat, userId),
  { change: [(_, { ownMember }) => isInConversation(ownMember), 'You are no longer in this conversation'] },
);

export function openToRead(request: ConversationRequest, session: Session) {
  const access = conversation(session, request.conversationId, 'see');
  refuseWrongHash(request, access.chat);
  return access;
}

export function openToWrite(request: ConversationRequest, session: Session) {
  const access = conversation(session, request.conversationId, 'change');
  refuseWrongHash(request, access.chat);
  return access;
}

/** A request may contain the hash of the conversation. If so, it has to be right. */
function refuseWrongHash({ conversationHash }: ConversationRequest, { record }: Pick<Chat, 'record'>): void {
  const hasRightHash = !conversationHash || conversationHash === record.conversationHash;
  refuseUnless(hasRightHash, 'We can’t find this conversation');
}

/** A message that the person may read, and the conversation in which it is. */
interface FoundMessage {
  access: ChatAccess;
  message: StoredMessage;
}

/** Finds a message that the person may read, in any of their conversations. */
function findMessage(
  session: Session,
  isWanted: (message: StoredMessage) => boolean,
): FoundMessage | undefined {
  const { world, userId } = session;
  const chats = chatsOf(world);
  for (const chat of chats.visibleTo(userId)) {
    const message = chats.visibility.messagesVisibleTo(chat, userId).find(isWanted);
    const access = message && findOwnChat(session, chat.record.conversationId);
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
      ({ userId }, { access, message: { userAccountId: senderId } }) =>
        isInConversation(access.ownMember) && senderId === userId,
      'Only the sender of a message can add a poll to it',
    ],
  },
);

/** A poll in a message that the person may read. */
export interface FoundPoll extends FoundMessage {
  question: PollQuestion;
}

/**
 * Finds the poll that a request names. A poll belongs to a message. If the message was sent to many people, each of
 * them has a copy of it, and all copies contain the same poll.
 */
export const poll = defineRecordAccess(
  'poll',
  (session, pollQuestionId): FoundPoll | undefined => {
    const { polls, broadcasts } = chatsOf(session.world);
    const question = polls.get(pollQuestionId);
    const isThisPoll = ({ targetType, targetId }: ResourceTag) =>
      targetType === 'POLL_QUESTION' && targetId === pollQuestionId;
    const foundMessage = findMessage(session, ({ resourceTags = [], broadcastConversationMessageId = 0 }) => {
      const broadcastTags = broadcasts.get(broadcastConversationMessageId)?.resourceTags ?? [];
      return [...resourceTags, ...broadcastTags].some(isThisPoll);
    });
    return question && foundMessage ? { ...foundMessage, question } : undefined;
  },
  // A manager may have deleted the poll, because it was about another child.
  ({ userId }, { access: { chats, chat }, message: pollMessage }) =>
    !isDeletedMessage(pollMessage) || !!chats.showMessage(chat, pollMessage, userId).message,
  {
    answer: [(_, { access }) => isInConversation(access.ownMember), 'You are no longer in this conversation'],
  },
);

/**
 * Sends a push to everybody in a conversation whom the signed-in person can reach, except for the device that caused the
 * push. If it is about a message, people who weren’t in the conversation when it was sent don’t get the push. Nor does
 * anybody for whom `getData` returns nothing.
 */
export function pushToChat<M extends Method>(
  { chats, chat }: Pick<ChatAccess, 'chats' | 'chat'>,
  session: Session,
  method: M,
  getData: (userId: number) => Push<M> | undefined,
  aboutMessage?: StoredMessage,
): void {
  const receivers = chat.members.filter(
    (member) =>
      isInConversation(member) &&
      (!aboutMessage || wasMemberWhenSent(member, aboutMessage)) &&
      chats.visibility.canReach(chat, session.userId, member.userAccountId) &&
      !chats.visibility.isBlockedBy(chat, member.userAccountId) &&
      !chats.visibility.isClosedFor(chat, member.userAccountId),
  );
  for (const { userAccountId } of receivers) {
    const data = getData(userAccountId);
    if (data) {
      session.push(method, data, [userAccountId]);
    }
  }
}
