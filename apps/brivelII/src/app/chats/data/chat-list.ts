import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { isArchivedConversation, isDeletedMessage } from '@common/conversations';
import { ChatType, type Conversation, type ConversationMessage, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { isSent } from './message-merge';

/**
 * When the person joined an existing conversation. They can't see the messages from before. Undefined for those who
 * were there from the start.
 */
export function lateJoinTimestamp(conversation: Conversation): number | undefined {
  const { creatorId, startDateTimestamp, userConversationData } = conversation;
  const { joinedDateTimestamp = 0, userAccountId } = userConversationData ?? {};
  // The founder's own entry may be created a moment after the chat.
  const isLater = userAccountId !== creatorId && joinedDateTimestamp > startDateTimestamp;
  return isLater ? joinedDateTimestamp : undefined;
}

/**
 * The time by which chats are sorted: that of the latest message, sent or not. Without messages, it is when the person
 * joined.
 */
export function lastActivityTimestamp(conversation: Conversation): number {
  const { latestMessage, messages, startDateTimestamp } = conversation;
  const sent = latestMessage?.sentTimestamp ?? lateJoinTimestamp(conversation) ?? startDateTimestamp;
  const last = messages.at(-1);
  return last && !isSent(last) ? Math.max(sent, last.sentTimestamp) : sent;
}

/** Whether the chat has messages of the person that failed or are still being sent. */
export function unsentState({ messages }: Conversation): 'failed' | 'waiting' | undefined {
  const waiting = messages.filter((message) => !isSent(message));
  if (waiting.some(({ sendFailed }) => sendFailed)) return 'failed';
  return waiting.length ? 'waiting' : undefined;
}

/** The archived chats or the others, with the latest first. */
export function archivedOrActiveChats(
  conversations: readonly Conversation[],
  archived = false,
): Conversation[] {
  return conversations
    .filter((conversation) => isArchivedConversation(conversation) === archived)
    .sort((one, other) => lastActivityTimestamp(other) - lastActivityTimestamp(one));
}

/** Searches chats by title, messages or id. `said` has the ids of further chats in which the server found the text. */
export function searchConversations(
  conversations: readonly Conversation[],
  text: string,
  foundChatIds: ReadonlySet<number> = new Set(),
): Conversation[] {
  if (!text.trim()) return [...conversations];
  const says = createMessageFilter(text);
  return conversations.filter(
    ({ title, conversationId, messages }) =>
      says({ message: title }) ||
      conversationId === Number(text) ||
      foundChatIds.has(conversationId) ||
      messages.some(says),
  );
}

type SearchableMessage = Pick<ConversationMessage, 'message' | 'deleted'> & { statusMessage?: boolean };

/** Creates a function that finds messages with a text. It ignores deleted messages and status messages. */
export function createMessageFilter(text: string): (message: SearchableMessage) => boolean {
  const wanted = normaliseForSearch(text);
  return (said) =>
    !isDeletedMessage(said) &&
    !said.statusMessage &&
    normaliseForSearch(removeMarkup(said.message)).includes(wanted);
}

/**
 * Removes the markup of a message. It runs for every message, so it uses simple patterns, which are faster than a
 * parser.
 */
function removeMarkup(message: string): string {
  if (!/[<&]/.test(message)) return message;
  return unescapeMarkup(message.replace(/<br\s*\/?>|<\/(p|li)>/gi, ' ').replace(/<[^<>]*>/g, ''));
}

/** Whether the conversation contains only the person's own broadcasts. Answers to them arrive in separate chats. */
export function hasOnlyOwnBroadcasts(conversation: Conversation): boolean {
  const { messages, userConversationData, conversationUsers, hasTalk } = conversation;
  const own = userConversationData?.conversationUserId;
  // Until the chat is opened, the device may only have its latest message.
  const isAnswered = conversationUsers.some(
    ({ conversationUserId, sentId }) => conversationUserId !== own && sentId > 0,
  );
  return (
    !!messages.length &&
    !hasTalk &&
    !isAnswered &&
    messages.every((message) => isBroadcastMessage(message) && message.conversationUserId === own)
  );
}

/** Whether a message is a broadcast, which each recipient got individually. */
export const isBroadcastMessage = ({ broadcastMessage, broadcastConversationMessage }: ConversationMessage) =>
  !!broadcastMessage || !!broadcastConversationMessage;

/** Whether the latest message is a poll whose question isn't on the device yet. */
export function isLatestPollMissing({ messages }: Conversation): boolean {
  const last = messages.at(-1);
  return last?.message === POLL_TIME_MESSAGE && !last.poll;
}

/**
 * The eight tiles beside the list while no chat is open: the latest chats, and the types of chats that the person can
 * start.
 */
export function tilesWithoutOpenChat(
  latest: readonly Conversation[],
): (Conversation | ChatType | undefined)[] {
  const count = latest.length;
  const kinds: [ChatType, below: number][] = [
    [ChatType.INDIVIDUAL, 8],
    [ChatType.GROUP, 6],
    [ChatType.TEAM, 4],
    [ChatType.BROADCAST, 5],
  ];
  return [
    ...(count < 7 ? [ChatType.SUPPORT] : []),
    ...latest.slice(2, 8).reverse(),
    ...(count < 3 ? [undefined] : []),
    latest[1],
    latest[0],
    ...kinds.flatMap(([kind, below]) => (count < below ? [kind] : [])),
  ];
}
