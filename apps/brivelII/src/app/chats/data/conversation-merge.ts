import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { pollIdOf } from './poll-view';
import { pickDraft } from './stored-conversations.service';

/**
 * Combines a conversation from the server with data that only the device has, and with changes that are still being
 * sent.
 */
export function mergeServerVersion(
  serverVersion: Conversation,
  storedVersion: Conversation | undefined,
): Conversation {
  const { latestMessage, latestMessageId, userConversationData: serverEntry } = serverVersion;
  const messages = [...(serverVersion.messages ?? [])];
  if (latestMessage && !isSameMessage(latestMessage, storedVersion?.latestMessage)) {
    messages.push(latestMessage);
  }
  const merged: Conversation = { ...serverVersion, messages, countedId: latestMessageId ?? 0 };
  if (!storedVersion) return merged;

  Object.assign(merged, pickDraft(storedVersion));
  if (storedVersion.image === serverVersion.image) {
    merged.localImage = storedVersion.localImage;
  }
  const storedEntry = storedVersion.userConversationData;
  if (!storedEntry || !serverEntry) return merged;

  merged.userConversationData = mergeReceipts(serverEntry, storedEntry);
  const hasReadMoreHere = storedEntry.viewedId > serverEntry.viewedId;
  if (hasReadMoreHere) {
    // The server has counted messages as unread that the person has already read on this device.
    merged.newMessages = storedVersion.newMessages;
    merged.countedId = storedVersion.countedId;
  }
  return merged;
}

/** Whether two versions of a message are the same. A message can be deleted, and it can get its poll later. */
function isSameMessage(
  message: ConversationMessage,
  storedMessage: ConversationMessage | null | undefined,
): boolean {
  return (
    !!storedMessage &&
    message.conversationMessageId === storedMessage.conversationMessageId &&
    message.deleted === storedMessage.deleted &&
    pollIdOf(message) === pollIdOf(storedMessage)
  );
}

/** Combines what the server and this device know about the messages that the person has received and read. */
function mergeReceipts(serverEntry: ConversationUser, storedEntry: ConversationUser): ConversationUser {
  const entry = { ...serverEntry };
  if (storedEntry.viewedId > serverEntry.viewedId) {
    entry.viewedId = storedEntry.viewedId;
    entry.viewedDateTimestamp = storedEntry.viewedDateTimestamp;
  }
  if (storedEntry.deliveredId > serverEntry.deliveredId) {
    entry.deliveredId = storedEntry.deliveredId;
    entry.deliveredDateTimestamp = storedEntry.deliveredDateTimestamp;
  }
  return entry;
}
