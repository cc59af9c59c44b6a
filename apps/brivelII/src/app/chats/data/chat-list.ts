import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { isArchivedConversation, isDeletedMessage } from '@common/conversations';
import { ChatType, type Conversation, type ConversationMessage, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { isSent } from './message-merge';

/** The id of a conversation that is still being created on the server. */
export const NEW_CONVERSATION_ID = -1;

/**
 * When the person joined the conversation, or undefined if they took part from the start. They can't see the messages
 * from before that time.
 */
export function lateJoinTimestamp(conversation: Conversation): number | undefined {
  const { creatorId, startDateTimestamp, userConversationData } = conversation;
  const { joinedDateTimestamp = 0, userAccountId } = userConversationData ?? {};
  // Even the creator may be added a moment after the conversation was created.
  const isCreator = userAccountId === creatorId;
  const hasJoinedLater = !isCreator && joinedDateTimestamp > startDateTimestamp;
  return hasJoinedLater ? joinedDateTimestamp : undefined;
}

/**
 * The time by which chats are sorted: that of the latest message, sent or not. Without messages, it is when the person
 * joined the chat.
 */
export function lastActivityTimestamp(conversation: Conversation): number {
  const { latestMessage, messages, startDateTimestamp } = conversation;
  const joinTimestamp = lateJoinTimestamp(conversation) ?? startDateTimestamp;
  const lastSentTimestamp = latestMessage?.sentTimestamp ?? joinTimestamp;
  const lastMessage = messages.at(-1);
  const endsWithUnsentMessage = lastMessage && !isSent(lastMessage);
  return endsWithUnsentMessage ? Math.max(lastSentTimestamp, lastMessage.sentTimestamp) : lastSentTimestamp;
}

/** Whether the chat has messages of the person that failed or are still being sent. */
export function unsentState({ messages }: Conversation): 'failed' | 'waiting' | undefined {
  const unsentMessages = messages.filter((message) => !isSent(message));
  if (!unsentMessages.length) return undefined;
  return unsentMessages.some(({ sendFailed }) => sendFailed) ? 'failed' : 'waiting';
}

/** The chats that aren't archived, with the latest first. */
export function findActiveChats(conversations: readonly Conversation[]): Conversation[] {
  return sortByActivity(conversations.filter((conversation) => !isArchivedConversation(conversation)));
}

/** The archived chats, with the latest first. */
export function findArchivedChats(conversations: readonly Conversation[]): Conversation[] {
  return sortByActivity(conversations.filter(isArchivedConversation));
}

const sortByActivity = (conversations: Conversation[]): Conversation[] =>
  conversations.sort((first, second) => lastActivityTimestamp(second) - lastActivityTimestamp(first));

/**
 * Searches chats by title, messages or id. `foundChatIds` has the ids of further chats that contain the text, in
 * messages that aren't loaded.
 */
export function searchConversations(
  conversations: readonly Conversation[],
  text: string,
  foundChatIds: ReadonlySet<number> = new Set(),
): Conversation[] {
  if (!text.trim()) return [...conversations];

  const containsText = createMessageFilter(text);
  return conversations.filter(
    ({ title, conversationId, messages }) =>
      containsText({ message: title }) ||
      conversationId === Number(text) ||
      foundChatIds.has(conversationId) ||
      messages.some(containsText),
  );
}

type SearchableMessage = Pick<ConversationMessage, 'message' | 'deleted'> & { statusMessage?: boolean };

/** Creates a filter for messages that contain a text. It leaves out deleted messages and status messages. */
export function createMessageFilter(text: string): (message: SearchableMessage) => boolean {
  const searchText = normaliseForSearch(text);
  return (message) => {
    if (isDeletedMessage(message) || message.statusMessage) return false;
    return normaliseForSearch(removeMarkup(message.message)).includes(searchText);
  };
}

/**
 * Removes the HTML from a message. A search calls this for every message, so it uses simple patterns, which are faster
 * than a parser.
 */
function removeMarkup(message: string): string {
  const hasMarkup = /[<&]/.test(message);
  if (!hasMarkup) return message;

  const withSpacesForLines = message.replace(/<br\s*\/?>|<\/(p|li)>/gi, ' ');
  return unescapeMarkup(withSpacesForLines.replace(/<[^<>]*>/g, ''));
}

/** Whether the conversation contains only the person's own broadcasts. Answers to them arrive in separate chats. */
export function hasOnlyOwnBroadcasts(conversation: Conversation): boolean {
  const { messages, userConversationData, conversationUsers, hasTalk } = conversation;
  const ownId = userConversationData?.conversationUserId;
  // The device may have only the latest message, so this also checks whether anybody else has ever written something.
  const haveOthersWritten = conversationUsers.some(
    ({ conversationUserId, sentId }) => conversationUserId !== ownId && sentId > 0,
  );
  if (!messages.length || hasTalk || haveOthersWritten) return false;
  return messages.every((message) => isBroadcastMessage(message) && message.conversationUserId === ownId);
}

/** Whether the message was sent to many people, who each got it individually. */
export const isBroadcastMessage = ({ broadcastMessage, broadcastConversationMessage }: ConversationMessage) =>
  !!broadcastMessage || !!broadcastConversationMessage;

/** Whether the latest message is a poll whose question isn't on the device yet. */
export function isLatestPollMissing({ messages }: Conversation): boolean {
  const lastMessage = messages.at(-1);
  return lastMessage?.message === POLL_TIME_MESSAGE && !lastMessage.poll;
}

/** The buttons for new chats. There is only room for a button while the person has at most `maxChats` chats. */
const NEW_CHAT_TILES = [
  { type: ChatType.INDIVIDUAL, maxChats: 7 },
  { type: ChatType.GROUP, maxChats: 5 },
  { type: ChatType.TEAM, maxChats: 3 },
  { type: ChatType.BROADCAST, maxChats: 4 },
];
const MAX_CHATS_WITH_SUPPORT_TILE = 6;
const MAX_CHAT_TILES = 8;
/** If the person has fewer chats, empty tiles fill up the row. */
const MIN_CHAT_TILES = 3;

/**
 * The eight tiles that a wide screen shows while no chat is open: the latest chats, and buttons to start new ones. Empty
 * tiles are undefined.
 */
export function tilesForEmptyPane(
  latestChats: readonly Conversation[],
): (Conversation | ChatType | undefined)[] {
  const chatCount = latestChats.length;
  // The latest chat comes last, next to the buttons for new chats.
  const chatTiles: (Conversation | undefined)[] = latestChats.slice(0, MAX_CHAT_TILES).reverse();
  while (chatTiles.length < MIN_CHAT_TILES) {
    const emptyTile = undefined;
    chatTiles.unshift(emptyTile);
  }
  const supportTiles = chatCount <= MAX_CHATS_WITH_SUPPORT_TILE ? [ChatType.SUPPORT] : [];
  const newChatTiles = NEW_CHAT_TILES.filter(({ maxChats }) => chatCount <= maxChats);
  return [...supportTiles, ...chatTiles, ...newChatTiles.map(({ type }) => type)];
}
