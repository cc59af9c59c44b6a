import { isDeletedMessage } from '@common/conversations';
import type { Attachment, ConversationMessage } from '@common/wire/chats';

/** Merges new messages into a list and sorts it. A new version of a message replaces the old one. */
export function mergeMessages(
  fresh: readonly ConversationMessage[],
  held: readonly ConversationMessage[] = [],
): ConversationMessage[] {
  return sortBySentAsc(unionMessages(fresh, held));
}

/**
 * Combines two lists. If both contain the same message, that of the first list is kept, with the attachments of both.
 */
export function unionMessages(
  first: readonly ConversationMessage[],
  second: readonly ConversationMessage[],
): ConversationMessage[] {
  const union: ConversationMessage[] = [];
  const places = new MessagePositions();
  for (const message of [...first, ...second]) {
    const place = places.find(message);
    if (place === undefined) {
      places.add(message, union.length);
      union.push(message);
    } else {
      union[place] = mergeVersions(union[place] as ConversationMessage, message);
    }
  }
  return union;
}

/**
 * Finds the index of a message in a list. Unsent messages have no id yet, so they are found by their sender and local
 * time.
 */
class MessagePositions {
  private readonly byId = new Map<number, number>();
  private readonly bySentLocal = new Map<number, { other: ConversationMessage; place: number }[]>();

  find(message: ConversationMessage): number | undefined {
    const { conversationMessageId: id, sentLocal } = message;
    const numbered = id > 0 ? this.byId.get(id) : undefined;
    if (numbered !== undefined) return numbered;
    return this.bySentLocal.get(sentLocal)?.find(({ other }) => isSameUnsentMessage(other, message))?.place;
  }

  add(message: ConversationMessage, place: number): void {
    const { conversationMessageId: id, sentLocal } = message;
    if (id > 0) {
      this.byId.set(id, place);
    }
    if (!(sentLocal > 0)) return;
    const others = this.bySentLocal.get(sentLocal);
    if (others) {
      others.push({ other: message, place });
    } else {
      this.bySentLocal.set(sentLocal, [{ other: message, place }]);
    }
  }
}

/**
 * Whether two messages without a common id are the same. Somebody with two devices can send two different messages in
 * the same millisecond.
 */
function isSameUnsentMessage(one: ConversationMessage, other: ConversationMessage): boolean {
  if (isSent(one) && isSent(other)) return false;
  const isOther =
    isSent(one) === isSent(other)
      ? !!one.sendUuid && !!other.sendUuid && one.sendUuid !== other.sendUuid
      : one.message !== other.message && !isDeletedMessage(one) && !isDeletedMessage(other);
  return !isOther && isSameSender(one, other);
}

/**
 * Whether two messages have the same sender. Unsent messages may not have a `conversationUserId` yet, but they always
 * have a `userAccountId`.
 */
function isSameSender(one: ConversationMessage, other: ConversationMessage): boolean {
  if (one.conversationUserId === other.conversationUserId) return true;
  const isOpen = one.conversationUserId === -1 || other.conversationUserId === -1;
  return isOpen && one.userAccountId === other.userAccountId;
}

/** Fields that only exist on the device. They are kept when the server sends a new version of the message. */
const DEVICE_FIELDS = [
  'quotedMessage',
  'poll',
  'viewedMessageAcked',
  'showUnread',
  'calculatedHeight',
  'calculatedChatWidth',
  'optimisedVersion',
  'calcHeightHasImages',
] as const satisfies (keyof ConversationMessage)[];

function mergeVersions(fresh: ConversationMessage, held: ConversationMessage): ConversationMessage {
  if (fresh === held) return fresh;

  // An answer from the server can be older than a push that arrived before it. So a deleted message stays deleted.
  const isStale = isDeletedMessage(held) && !isDeletedMessage(fresh);
  const [kept, other] = isStale ? [held, fresh] : [fresh, held];
  const result: ConversationMessage = { ...kept, attachments: mergeAttachments(kept, other) };
  const isChanged = kept.deleted !== other.deleted || kept.message !== other.message;
  for (const field of DEVICE_FIELDS) {
    const isOutdated = isChanged && field.startsWith('calc');
    if (result[field] === undefined && other[field] !== undefined && !isOutdated) {
      Object.assign(result, { [field]: other[field] });
    }
  }
  return result;
}

export function mergeAttachments(
  first: Pick<ConversationMessage, 'attachments'>,
  second: Pick<ConversationMessage, 'attachments'>,
): Attachment[] {
  const merged: Attachment[] = [];
  for (const attachment of [...(first.attachments ?? []), ...(second.attachments ?? [])]) {
    const at = merged.findIndex((other) => isSameAttachment(other, attachment));
    if (at < 0) {
      merged.push(attachment);
    }
    // Keeps the data that was already loaded for this attachment.
    else {
      merged[at] = withLoadedFile(merged[at] as Attachment, attachment);
    }
  }
  return merged;
}

const ATTACHMENT_ID_FIELDS = ['attachmentId', 'contentId', 'attachmentLocalId', 'localId'] as const;

function isSameAttachment(one: Attachment, other: Attachment): boolean {
  const name = ATTACHMENT_ID_FIELDS.find((key) => (one[key] ?? 0) > 0 && (other[key] ?? 0) > 0);
  return !!name && one[name] === other[name];
}

function withLoadedFile(
  kept: Attachment,
  { sketchData, sessionData, localAttachmentImg }: Attachment,
): Attachment {
  if (kept.sketchData || kept.sessionData || !(sketchData || sessionData)) return kept;
  return { ...kept, sketchData, sessionData, localAttachmentImg };
}

/** Whether the server has received the message and given it an id. */
export const isSent = ({ conversationMessageId }: ConversationMessage) => conversationMessageId > 0;

/** Sorts messages by their ids, because clocks differ. Each unsent message follows the last one that isn't later. */
export function sortBySentAsc(messages: readonly ConversationMessage[]): ConversationMessage[] {
  const sent = messages
    .filter(isSent)
    .sort((one, other) => one.conversationMessageId - other.conversationMessageId);
  const unique: ConversationMessage[] = [];
  const places = new MessagePositions();
  for (const message of insertUnsentMessages(sent, messages)) {
    if (places.find(message) !== undefined) continue;
    places.add(message, unique.length);
    unique.push(message);
  }
  return updateMessageIndexes(unique);
}

/** Inserts the unsent ones of `messages` into the sorted messages from the server. */
export function insertUnsentMessages(
  sent: readonly ConversationMessage[],
  messages: readonly ConversationMessage[],
): ConversationMessage[] {
  const waiting = messages
    .filter((message) => !isSent(message))
    .sort((one, other) => one.sentTimestamp - other.sentTimestamp);
  const all = [...sent];
  for (const message of waiting) {
    let place = all.length;
    while (place && (all[place - 1] as ConversationMessage).sentTimestamp > message.sentTimestamp) {
      place--;
    }
    all.splice(place, 0, message);
  }
  return updateMessageIndexes(all);
}

/**
 * Sets the index of each message. It changes the existing objects, so that unchanged messages aren't rendered again.
 */
function updateMessageIndexes(messages: ConversationMessage[]): ConversationMessage[] {
  messages.forEach((message, index) => (message.messageIndex = index));
  return messages;
}
