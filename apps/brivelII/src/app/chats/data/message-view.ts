import { escapeMarkup } from '@app/platform/data/markup';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import { fullName } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { Attachment, Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { AUTO_PAY_DISPUTE } from '@common/wire/payments/accounts';

/** Whether two messages are so close that the sender's name is shown only once. */
export function areShownTogether(
  one: ConversationMessage | undefined,
  other: ConversationMessage | undefined,
): boolean {
  if (!one || !other || one.statusMessage || other.statusMessage) return false;
  const isNear = Math.abs(one.sentTimestamp - other.sentTimestamp) < HOUR_MS;
  const isSameDay = new Date(one.sentTimestamp).getDate() === new Date(other.sentTimestamp).getDate();
  return one.userAccountId === other.userAccountId && isNear && isSameDay;
}

/** Whether a text consists only of a few emojis. */
export function isFewEmojis(text: string): boolean {
  return /^\s*(?:\p{Emoji_Presentation}|\p{Extended_Pictographic})(?:[\p{M}\p{Emoji_Modifier}\p{RI}\u200D\uFE0F]|\p{Extended_Pictographic}|\s){0,12}$/u.test(
    text,
  );
}

/**
 * Replaces placeholders such as `!{firstName}` with the names of the reader and the club. Without a reader, the first
 * name becomes "…".
 */
export function fillPlaceholders(
  text: string,
  reader: { firstName?: string; lastName?: string } | undefined,
  clubName: string,
): string {
  if (!text.includes('!{')) return text;
  const { firstName = '…', lastName = '' } = reader ?? {};
  const values = { firstName, fullName: fullName({ firstName, lastName }), clubName };
  return text.replace(/!\{(firstName|fullName|clubName)\}/g, (_, name: keyof typeof values) =>
    escapeMarkup(values[name]),
  );
}

/**
 * The person whose name replaces the placeholders. In the user's own messages, this is the other member of the chat, if
 * there is only one.
 */
export function findPlaceholderPerson<
  Other extends { userAccountId: number },
  Own extends { userAccountId: number },
>(senderId: number, people: readonly Other[], user: Own): Other | Own | undefined {
  if (senderId !== user.userAccountId) return user;
  const [other, ...more] = people.filter(({ userAccountId }) => userAccountId !== senderId);
  return more.length ? undefined : other;
}

/** A unique key for a file. The id isn't enough, because a document and a picture may have the same. */
export const fileKey = ({ contentType, contentId }: Attachment) => `${contentType} ${contentId}`;

/** The hue for a member's name. It is the same in every chat, and very different for consecutive ids. */
export const userColour = (userAccountId: number) => (userAccountId * 137) % 360;

/**
 * The members who have seen or received a message, without its sender. This includes people who have left since then.
 */
export function usersWithReceipt(
  message: ConversationMessage,
  users: readonly ConversationUser[],
  mark: 'viewedId' | 'deliveredId',
): ConversationUser[] {
  if (!(message.conversationMessageId > 0)) return [];
  return users.filter(
    (user) =>
      user.userAccountId !== message.userAccountId &&
      user[mark] >= message.conversationMessageId &&
      // People who joined later never received the message.
      wasMemberWhenSent(user, message),
  );
}

/** The first unread message from somebody else. */
export function firstUnreadMessageId(
  { messages, userConversationData: own }: Conversation,
  viewedId = own?.viewedId ?? 0,
): number | undefined {
  if (!own) return undefined;
  return messages.find(
    (message) =>
      message.conversationMessageId > viewedId &&
      message.userAccountId !== own.userAccountId &&
      !isDeletedMessage(message),
  )?.conversationMessageId;
}

/** The id of the monthly statement that a message disputes. */
export function disputedStatementId({ resourceTags }: ConversationMessage): number | undefined {
  return resourceTags?.find(({ targetType }) => targetType === AUTO_PAY_DISPUTE)?.targetId;
}
