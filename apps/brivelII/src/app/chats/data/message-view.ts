import { escapeMarkup } from '@app/platform/data/markup';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import { fullName } from '@common/members';
import { HOUR_MS } from '@common/time';
import type { Attachment, Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { AUTO_PAY_DISPUTE } from '@common/wire/payments/accounts';

/** Whether one message follows another so closely that both stand under one name. */
export function isSameRun(
  one: ConversationMessage | undefined,
  other: ConversationMessage | undefined,
): boolean {
  if (!one || !other || one.statusMessage || other.statusMessage) return false;
  const isNear = Math.abs(one.sentTimestamp - other.sentTimestamp) < HOUR_MS;
  const isSameDay = new Date(one.sentTimestamp).getDate() === new Date(other.sentTimestamp).getDate();
  return one.userAccountId === other.userAccountId && isNear && isSameDay;
}

/** Up to three emoji and nothing else. */
export function isShortEmoji(text: string): boolean {
  return /^\s*(?:\p{Emoji_Presentation}|\p{Extended_Pictographic})(?:[\p{M}\p{Emoji_Modifier}\p{RI}\u200D\uFE0F]|\p{Extended_Pictographic}|\s){0,12}$/u.test(
    text,
  );
}

/** Fills in whom a text speaks to, and for which club. What went to many names nobody. */
export function personalised(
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

/** To whom such a text speaks: to the person, or of their own texts to the only other one there. */
export function addressee<Other extends { userAccountId: number }, Own extends { userAccountId: number }>(
  senderId: number,
  people: readonly Other[],
  user: Own,
): Other | Own | undefined {
  if (senderId !== user.userAccountId) return user;
  const [other, ...more] = people.filter(({ userAccountId }) => userAccountId !== senderId);
  return more.length ? undefined : other;
}

/** What tells a file from all others: a document and a picture may have the same number. */
export const fileOf = ({ contentType, contentId }: Attachment) => `${contentType} ${contentId}`;

/** One of a sender's colours, the same in every chat. Neighbours in a list lie far apart. */
export const userColour = (userAccountId: number) => (userAccountId * 137) % 360;

/** The others who have seen a message, or have it on their device. Who left since has seen it all the same. */
export function reachedBy(
  message: ConversationMessage,
  users: readonly ConversationUser[],
  mark: 'viewedId' | 'deliveredId',
): ConversationUser[] {
  if (!(message.conversationMessageId > 0)) return [];
  return users.filter(
    (user) =>
      user.userAccountId !== message.userAccountId &&
      user[mark] >= message.conversationMessageId &&
      // Who came later never got it.
      wasMemberWhenSent(user, message),
  );
}

/** The first message of somebody else that the person had not seen. */
export function firstUnread(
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

/** The monthly statement to which a message objects. */
export function disputeIdOf({ resourceTags }: ConversationMessage): number | undefined {
  return resourceTags?.find(({ targetType }) => targetType === AUTO_PAY_DISPUTE)?.targetId;
}
