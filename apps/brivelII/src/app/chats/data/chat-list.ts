import { unescapeMarkup } from '@app/platform/data/markup';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { isArchivedConversation, isDeletedMessage } from '@common/conversations';
import { ChatType, type Conversation, type ConversationMessage, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { isSent } from './message-merge';

/** When the person came into a conversation that others had before: what they wrote until then stays theirs. */
export function joinedLater(conversation: Conversation): number | undefined {
  const { creatorId, startDateTimestamp, userConversationData } = conversation;
  const { joinedDateTimestamp = 0, userAccountId } = userConversationData ?? {};
  // Who began it may be noted a moment after it.
  const isLater = userAccountId !== creatorId && joinedDateTimestamp > startDateTimestamp;
  return isLater ? joinedDateTimestamp : undefined;
}

/** When somebody last wrote, or the person did and it still waits to be sent; or else since when they are in it. */
export function lastWord(conversation: Conversation): number {
  const { latestMessage, messages, startDateTimestamp } = conversation;
  const sent = latestMessage?.sentTimestamp ?? joinedLater(conversation) ?? startDateTimestamp;
  const last = messages.at(-1);
  return last && !isSent(last) ? Math.max(sent, last.sentTimestamp) : sent;
}

/** Whether something that the person wrote there failed, or is still on its way. */
export function unsent({ messages }: Conversation): 'failed' | 'waiting' | undefined {
  const waiting = messages.filter((message) => !isSent(message));
  if (waiting.some(({ sendFailed }) => sendFailed)) return 'failed';
  return waiting.length ? 'waiting' : undefined;
}

/** Those that the person put away, or the others: who was written to last comes first. */
export function listed(conversations: readonly Conversation[], archived = false): Conversation[] {
  return conversations
    .filter((conversation) => isArchivedConversation(conversation) === archived)
    .sort((one, other) => lastWord(other) - lastWord(one));
}

/** By title or what was said in them, or the one with a number. `said`: where else something like it was said. */
export function searchConversations(
  conversations: readonly Conversation[],
  text: string,
  said: ReadonlySet<number> = new Set(),
): Conversation[] {
  if (!text.trim()) return [...conversations];
  const says = saying(text);
  return conversations.filter(
    ({ title, conversationId, messages }) =>
      says({ message: title }) ||
      conversationId === Number(text) ||
      said.has(conversationId) ||
      messages.some(says),
  );
}

type Said = Pick<ConversationMessage, 'message' | 'deleted'> & { statusMessage?: boolean };

/** Finds messages with a text. What was deleted says nothing any more, nor does what a chat notes of itself. */
export function saying(text: string): (message: Said) => boolean {
  const wanted = normaliseForSearch(text);
  return (said) =>
    !isDeletedMessage(said) && !said.statusMessage && normaliseForSearch(read(said.message)).includes(wanted);
}

/** As people read it: no tag is a word of theirs. It is asked of each message, and cleaning one takes long. */
function read(message: string): string {
  if (!/[<&]/.test(message)) return message;
  return unescapeMarkup(message.replace(/<br\s*\/?>|<\/(p|li)>/gi, ' ').replace(/<[^<>]*>/g, ''));
}

/** Whether nothing but the person's own news to many stands in it: answers come one to one. */
export function isOwnBroadcast(conversation: Conversation): boolean {
  const { messages, userConversationData, conversationUsers, hasTalk } = conversation;
  const own = userConversationData?.conversationUserId;
  // Until it is opened, the device may know no more than its latest message.
  const isAnswered = conversationUsers.some(
    ({ conversationUserId, sentId }) => conversationUserId !== own && sentId > 0,
  );
  return (
    !!messages.length &&
    !hasTalk &&
    !isAnswered &&
    messages.every((message) => isNews(message) && message.conversationUserId === own)
  );
}

/** Whether a message went to many people, each on their own. */
export const isNews = ({ broadcastMessage, broadcastConversationMessage }: ConversationMessage) =>
  !!broadcastMessage || !!broadcastConversationMessage;

/** Whether a poll was asked last whose question the device doesn't have. */
export function isUnknownPoll({ messages }: Conversation): boolean {
  const last = messages.at(-1);
  return last?.message === POLL_TIME_MESSAGE && !last.poll;
}

/** The eight places beside the list while no chat is open: the latest chats, and the kinds that one may start. */
export function emptyPane(latest: readonly Conversation[]): (Conversation | ChatType | undefined)[] {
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
