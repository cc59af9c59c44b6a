/*
 * Answers yes-or-no questions about conversations from the data passed in, without changing it.
 * The functions don't call each other, so each can be used alone. A date of -1 means that the
 * event in question hasn't happened.
 */
import type { Conversation, ConversationMessage, ConversationUser } from './wire/chats';

export function isInConversation(participant: Pick<ConversationUser, 'removedDateTimestamp'>): boolean {
  return participant.removedDateTimestamp === -1;
}

/** Only the person who started a broadcast can write in it. The other members reply in separate conversations. */
export function canWriteIn(
  conversation: Pick<Conversation, 'broadcast' | 'creatorId'>,
  userAccountId: number,
): boolean {
  return !conversation.broadcast || conversation.creatorId === userAccountId;
}

/** Whether this is the sender's own copy of a broadcast. Nobody else has ever been in that conversation. */
export function isSentBroadcastCopy(
  conversation: Pick<Conversation, 'broadcast'>,
  members: readonly unknown[],
): boolean {
  return conversation.broadcast && members.length === 1;
}

export function isDeletedMessage(message: Pick<ConversationMessage, 'deleted'>): boolean {
  // The number -1 is truthy, so without the second check messages that were never deleted would
  // count as deleted.
  return !!message.deleted && message.deleted !== -1;
}

export function wasMemberWhenSent(
  participant: Pick<ConversationUser, 'joinedDateTimestamp' | 'removedDateTimestamp' | 'absences'>,
  message: Pick<ConversationMessage, 'sentTimestamp'>,
): boolean {
  const { joinedDateTimestamp, removedDateTimestamp, absences = [] } = participant;
  const { sentTimestamp } = message;
  const hadJoined = joinedDateTimestamp < sentTimestamp;
  // Without the check for -1, current members would seem to have left before every message.
  const hadLeft = removedDateTimestamp !== -1 && removedDateTimestamp <= sentTimestamp;
  // Both ends of an absence belong to it: with one from 200 to 300, a message sent at 300 is
  // missed, and one at 301 isn't.
  const wasAbsent = absences.some(({ from, until }) => from <= sentTimestamp && sentTimestamp <= until);
  return hadJoined && !hadLeft && !wasAbsent;
}

export function isArchivedConversation(conversation: Pick<Conversation, 'userConversationData'>): boolean {
  const archivedTimestamp = conversation.userConversationData?.archivedTimestamp ?? -1;
  return archivedTimestamp !== -1;
}

export function isMuted(conversation: Pick<Conversation, 'userConversationData'>): boolean {
  const { silent, muteUntilTimestamp = -1 } = conversation.userConversationData ?? {};
  // A mute with an end needs no clean-up, as it lapses once the clock reaches that time.
  return !!silent || muteUntilTimestamp > Date.now();
}
