import { isArchived } from '@common/conversations';
import { type Conversation, POLL_TIME_MESSAGE } from '@common/wire/chats';

const lastWord = ({ latestMessage, startDateTimestamp }: Conversation) =>
  latestMessage?.sentTimestamp ?? startDateTimestamp;

/** Those that the person put away, or the others: who was written to last comes first. */
export function listed(conversations: readonly Conversation[], archived = false): Conversation[] {
  return conversations
    .filter((conversation) => isArchived(conversation) === archived)
    .sort((one, other) => lastWord(other) - lastWord(one));
}

/** By title or what was said in them, or the one with a number. */
export function searchConversations(conversations: readonly Conversation[], text: string): Conversation[] {
  if (!text.trim()) return [...conversations];
  const wanted = text.toLowerCase();
  const says = (other: string) => other.toLowerCase().includes(wanted);
  return conversations.filter(
    ({ title, conversationId, messages }) =>
      says(title) || conversationId === Number(text) || messages.some(({ message }) => says(message)),
  );
}

/** Whether nothing but the person's own news to many stands in it: answers come one to one. */
export function isOwnBroadcast({ messages, userConversationData }: Conversation): boolean {
  return (
    messages.length > 0 &&
    messages.every(
      ({ broadcastMessage, broadcastConversationMessage, conversationUserId }) =>
        (broadcastMessage || broadcastConversationMessage) &&
        conversationUserId === userConversationData?.conversationUserId,
    )
  );
}

/** Whether a poll was asked last whose question the device doesn't have. */
export function isUnknownPoll({ messages }: Conversation): boolean {
  const last = messages.at(-1);
  return last?.message === POLL_TIME_MESSAGE && !last.poll;
}
