import { escapeMarkup } from '@app/platform/data/markup';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import { fullName } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { Attachment, Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { AUTO_PAY_DISPUTE } from '@common/wire/payments/accounts';
import type { CurrentUser } from '@common/wire/session';

/** Whether the user marks each message as read by hand. Otherwise messages count as read once they were visible. */
export function marksMessagesByHand({ brivelSettings }: Pick<CurrentUser, 'brivelSettings'>): boolean {
  return brivelSettings?.contactsFilter?.['messageMode'] === 'resolve';
}

/** Whether two messages of the same sender are so close in time that the sender's name is shown only once. */
export function areShownTogether(
  first: ConversationMessage | undefined,
  second: ConversationMessage | undefined,
): boolean {
  if (!first || !second || first.statusMessage || second.statusMessage) return false;

  const isSameSender = first.userAccountId === second.userAccountId;
  const isWithinHour = Math.abs(first.sentTimestamp - second.sentTimestamp) < HOUR_MS;
  const isSameDay = new Date(first.sentTimestamp).getDate() === new Date(second.sentTimestamp).getDate();
  return isSameSender && isWithinHour && isSameDay;
}

const FEW_EMOJIS =
  /^\s*(?:\p{Emoji_Presentation}|\p{Extended_Pictographic})(?:[\p{M}\p{Emoji_Modifier}\p{RI}\u200D\uFE0F]|\p{Extended_Pictographic}|\s){0,12}$/u;

/** Whether a text consists only of a few emojis. */
export function isFewEmojis(text: string): boolean {
  return FEW_EMOJIS.test(text);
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
 * The person whose name replaces the placeholders in a message. If the user has sent the message, this is the other
 * member of the chat. With several other members, there is no such person.
 */
export function findAddressee<
  Member extends { userAccountId: number },
  User extends { userAccountId: number },
>(senderId: number, members: readonly Member[], user: User): Member | User | undefined {
  const isOwnMessage = senderId === user.userAccountId;
  if (!isOwnMessage) return user;

  const otherMembers = members.filter(({ userAccountId }) => userAccountId !== senderId);
  return otherMembers.length === 1 ? otherMembers[0] : undefined;
}

/** A unique key for a file. The id isn't enough, because a document and a picture may have the same. */
export const fileKey = ({ contentType, contentId }: Attachment) => `${contentType} ${contentId}`;

const HUE_STEP = 137;

/** The hue for a member's name. It is the same in every chat, and very different for consecutive ids. */
export const userColour = (userAccountId: number) => (userAccountId * HUE_STEP) % 360;

/**
 * The members who have read a message (`viewedId`) or received it (`deliveredId`), without its sender. This includes
 * people who have left the chat since then.
 */
export function usersWithReceipt(
  message: ConversationMessage,
  users: readonly ConversationUser[],
  receipt: 'viewedId' | 'deliveredId',
): ConversationUser[] {
  const { conversationMessageId, userAccountId: senderId } = message;
  const isSent = conversationMessageId > 0;
  if (!isSent) return [];

  return users.filter((user) => {
    const isSender = user.userAccountId === senderId;
    const hasReceipt = user[receipt] >= conversationMessageId;
    // People who joined later have receipts for newer messages, but have never seen this one.
    return !isSender && hasReceipt && wasMemberWhenSent(user, message);
  });
}

/** The id of the first message that the person hasn't read. Their own messages and deleted ones don't count. */
export function firstUnreadMessageId(
  { messages, userConversationData: ownEntry }: Conversation,
  viewedId = ownEntry?.viewedId ?? 0,
): number | undefined {
  if (!ownEntry) return undefined;

  const firstUnreadMessage = messages.find(
    (message) =>
      message.conversationMessageId > viewedId &&
      message.userAccountId !== ownEntry.userAccountId &&
      !isDeletedMessage(message),
  );
  return firstUnreadMessage?.conversationMessageId;
}

/** The id of the monthly statement that a message disputes. */
export function disputedStatementId({ resourceTags }: ConversationMessage): number | undefined {
  const disputeTag = resourceTags?.find(({ targetType }) => targetType === AUTO_PAY_DISPUTE);
  return disputeTag?.targetId;
}
