import { isDeletedMessage } from '@common/conversations';
import type { Attachment, ConversationMessage } from '@common/wire/chats';

/** Puts new messages into a list of others: in order, each once, the new version in the place of the old. */
export function mergeMessages(
  fresh: readonly ConversationMessage[],
  held: readonly ConversationMessage[] = [],
): ConversationMessage[] {
  return sortBySentAsc(unionMessages(fresh, held));
}

/** Of two that are the same message, the one of the first list stays, with the attachments of both. */
export function unionMessages(
  first: readonly ConversationMessage[],
  second: readonly ConversationMessage[],
): ConversationMessage[] {
  const union: ConversationMessage[] = [];
  const places = new Places();
  for (const message of [...first, ...second]) {
    const place = places.find(message);
    if (place === undefined) {
      places.add(message, union.length);
      union.push(message);
    } else {
      union[place] = joined(union[place] as ConversationMessage, message);
    }
  }
  return union;
}

/** Where a list has a message, by its number or, until it has one, by who sent it when. */
class Places {
  private readonly byId = new Map<number, number>();
  private readonly bySending = new Map<number, { other: ConversationMessage; place: number }[]>();

  find(message: ConversationMessage): number | undefined {
    const { conversationMessageId: id, sentLocal } = message;
    const numbered = id > 0 ? this.byId.get(id) : undefined;
    if (numbered !== undefined) return numbered;
    return this.bySending.get(sentLocal)?.find(({ other }) => isSameSending(other, message))?.place;
  }

  add(message: ConversationMessage, place: number): void {
    const { conversationMessageId: id, sentLocal } = message;
    if (id > 0) {
      this.byId.set(id, place);
    }
    if (!(sentLocal > 0)) return;
    const others = this.bySending.get(sentLocal);
    if (others) {
      others.push({ other: message, place });
    } else {
      this.bySending.set(sentLocal, [{ other: message, place }]);
    }
  }
}

/** Somebody with two devices can send two messages in the same millisecond. */
function isSameSending(one: ConversationMessage, other: ConversationMessage): boolean {
  if (isSent(one) && isSent(other)) return false;
  const isOther =
    isSent(one) === isSent(other)
      ? !!one.sendUuid && !!other.sendUuid && one.sendUuid !== other.sendUuid
      : one.message !== other.message && !isDeletedMessage(one) && !isDeletedMessage(other);
  return !isOther && isSameSender(one, other);
}

/** A message on its way may not know its sender's place in the conversation yet, but always the person. */
function isSameSender(one: ConversationMessage, other: ConversationMessage): boolean {
  if (one.conversationUserId === other.conversationUserId) return true;
  const isOpen = one.conversationUserId === -1 || other.conversationUserId === -1;
  return isOpen && one.userAccountId === other.userAccountId;
}

/** What only the device knows of a message; it stays when the server's version comes. */
const ofTheDevice = [
  'quotedMessage',
  'poll',
  'viewedMessageAcked',
  'showUnread',
  'calculatedHeight',
  'calculatedChatWidth',
  'optimisedVersion',
  'calcHeightHasImages',
] as const satisfies (keyof ConversationMessage)[];

function joined(fresh: ConversationMessage, held: ConversationMessage): ConversationMessage {
  if (fresh === held) return fresh;

  // An answer may be older than the news that overtook it, and nothing that was deleted comes back.
  const isStale = isDeletedMessage(held) && !isDeletedMessage(fresh);
  const [kept, other] = isStale ? [held, fresh] : [fresh, held];
  const result: ConversationMessage = { ...kept, attachments: mergeAttachments(kept, other) };
  const isChanged = kept.deleted !== other.deleted || kept.message !== other.message;
  for (const field of ofTheDevice) {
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
    // What was fetched to show it need not be fetched again.
    else {
      merged[at] = withData(merged[at] as Attachment, attachment);
    }
  }
  return merged;
}

const names = ['attachmentId', 'contentId', 'attachmentLocalId', 'localId'] as const;

function isSameAttachment(one: Attachment, other: Attachment): boolean {
  const name = names.find((key) => (one[key] ?? 0) > 0 && (other[key] ?? 0) > 0);
  return !!name && one[name] === other[name];
}

function withData(kept: Attachment, { sketchData, sessionData, localAttachmentImg }: Attachment): Attachment {
  if (kept.sketchData || kept.sessionData || !(sketchData || sessionData)) return kept;
  return { ...kept, sketchData, sessionData, localAttachmentImg };
}

/** Whether the server has numbered it. */
export const isSent = ({ conversationMessageId }: ConversationMessage) => conversationMessageId > 0;

/**
 * The server's messages by their numbers, since clocks differ; each that waits to be sent behind the last one that
 * is not later.
 */
export function sortBySentAsc(messages: readonly ConversationMessage[]): ConversationMessage[] {
  const sent = messages
    .filter(isSent)
    .sort((one, other) => one.conversationMessageId - other.conversationMessageId);
  const unique: ConversationMessage[] = [];
  const places = new Places();
  for (const message of withWaiting(sent, messages)) {
    if (places.find(message) !== undefined) continue;
    places.add(message, unique.length);
    unique.push(message);
  }
  return numbered(unique);
}

/** Puts those of `messages` that wait to be sent among the server's, which are in their order. */
export function withWaiting(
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
  return numbered(all);
}

/** Tells every message its place. That says nothing of the message, so it stays the same record. */
function numbered(messages: ConversationMessage[]): ConversationMessage[] {
  messages.forEach((message, index) => (message.messageIndex = index));
  return messages;
}
