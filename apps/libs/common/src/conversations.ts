import type { Conversation, ConversationMessage, ConversationUser } from './wire/chats';

export function isInConversation({
  removedDateTimestamp,
}: Pick<ConversationUser, 'removedDateTimestamp'>): boolean {
  return removedDateTimestamp === -1;
}

/** Only the person who started a broadcast can write in it. The others reply in a separate conversation. */
export function canWriteIn(
  { broadcast, creatorId }: Pick<Conversation, 'broadcast' | 'creatorId'>,
  userAccountId: number,
): boolean {
  return !broadcast || creatorId === userAccountId;
}

/** Whether this is the sender's own copy of a broadcast. Nobody else has ever been in that conversation. */
export const isSentBroadcastCopy = (
  { broadcast }: Pick<Conversation, 'broadcast'>,
  members: readonly unknown[],
): boolean => broadcast && members.length === 1;

export function isDeletedMessage({ deleted }: Pick<ConversationMessage, 'deleted'>): boolean {
  return !!deleted && deleted !== -1;
}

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

export function isArchivedConversation({
  userConversationData,
}: Pick<Conversation, 'userConversationData'>): boolean {
  return (userConversationData?.archivedTimestamp ?? -1) !== -1;
}

export function isMuted({ userConversationData }: Pick<Conversation, 'userConversationData'>): boolean {
  const { silent, muteUntilTimestamp = -1 } = userConversationData ?? {};
  return !!silent || muteUntilTimestamp > Date.now();
}
