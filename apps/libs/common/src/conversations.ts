import type { Conversation, ConversationMessage, ConversationUser } from './wire/chats';

/** Whether somebody still takes part in a conversation. */
export function isInConversation({
  removedDateTimestamp,
}: Pick<ConversationUser, 'removedDateTimestamp'>): boolean {
  return removedDateTimestamp === -1;
}

/** News for many people is written by who began it. The others answer one to one. */
export function canWriteIn(
  { broadcast, creatorId }: Pick<Conversation, 'broadcast' | 'creatorId'>,
  userAccountId: number,
): boolean {
  return !broadcast || creatorId === userAccountId;
}

/** Where somebody finds again what they sent to many at once: nobody else has ever read there. */
export const isSentBroadcastCopy = (
  { broadcast }: Pick<Conversation, 'broadcast'>,
  members: readonly unknown[],
): boolean => broadcast && members.length === 1;

/** Whether a message was deleted by its sender or an administrator. */
export function isDeletedMessage({ deleted }: Pick<ConversationMessage, 'deleted'>): boolean {
  return !!deleted && deleted !== -1;
}

/** Whether a message was sent while a member took part. */
export function wasMemberWhenSent(
  {
    joinedDateTimestamp,
    removedDateTimestamp,
    absences = [],
  }: Pick<ConversationUser, 'joinedDateTimestamp' | 'removedDateTimestamp' | 'absences'>,
  { sentTimestamp }: Pick<ConversationMessage, 'sentTimestamp'>,
): boolean {
  return (
    sentTimestamp > joinedDateTimestamp &&
    (removedDateTimestamp === -1 || sentTimestamp < removedDateTimestamp) &&
    !absences.some(({ from, until }) => sentTimestamp >= from && sentTimestamp <= until)
  );
}

/** Whether the person put the conversation away. */
export function isArchivedConversation({
  userConversationData,
}: Pick<Conversation, 'userConversationData'>): boolean {
  return (userConversationData?.archivedTimestamp ?? -1) !== -1;
}

/** Whether the person gets no notifications of the conversation now. */
export function isMuted({ userConversationData }: Pick<Conversation, 'userConversationData'>): boolean {
  const { silent, muteUntilTimestamp = -1 } = userConversationData ?? {};
  return !!silent || muteUntilTimestamp > Date.now();
}
