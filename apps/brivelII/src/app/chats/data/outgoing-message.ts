/*
 * Turns a message as the app keeps it into the forms that are shown and sent. Formatting merges
 * the uploaded attachments into the message's list, a second step rebuilds attachments that carry
 * content data, and another adds the conversation's hash and strips local state. Each step returns
 * a new object and shares no state with the others, so the caller's message isn't changed.
 */
import type { Attachment, BotOptions, ConversationMessage, OutgoingMessage } from '@common/wire/chats';
import { replaceItalicsIfNotUrlOrEmail } from './message-text';

/**
 * The `satisfies` clause makes the compiler reject an entry that isn't a key of a message, for
 * example after a field is renamed.
 */
const DEVICE_ONLY_FIELDS = [
  'pendingAttachments',
  'sendUuid',
  'sendFailed',
  'poll',
  'missingMessage',
  'viewedMessageAcked',
  'fromCurrentUser',
  'gettingMissing',
  'showUnread',
  'calculatedHeight',
  'calculatedChatWidth',
  'optimisedVersion',
  'calcHeightHasImages',
  'messageIndex',
  'quotedMessage',
] as const satisfies (keyof ConversationMessage)[];

/** Prepares a typed message to be shown and sent: with bold and italic text, and with all its attachments in one list. */
export function formatMessage(message: ConversationMessage, bot?: BotOptions): ConversationMessage {
  const { preUploadedAttachments = [], ...otherFields } = message;
  const formattedMessage: ConversationMessage = {
    ...otherFields,
    message: replaceItalicsIfNotUrlOrEmail(message.message),
    attachments: [...message.attachments, ...preUploadedAttachments],
  };
  if (bot?.sendToBot) {
    formattedMessage.toBot = true;
  }
  return formattedMessage;
}

/**
 * The fields are deleted from a shallow copy, so the caller's message keeps its poll, quote and
 * sending state. `conversationHash` comes after the spread and therefore wins over a value in the
 * message.
 */
export function toOutgoingMessage(message: ConversationMessage, conversationHash: string): OutgoingMessage {
  const outgoingMessage = { ...message, conversationHash };
  for (const field of DEVICE_ONLY_FIELDS) {
    delete outgoingMessage[field];
  }
  return outgoingMessage;
}

export const withServerAttachments = (message: ConversationMessage): ConversationMessage => ({
  ...message,
  attachments: message.attachments.map(toServerAttachment),
});

/** Prepares an attachment in the form that the server expects. */
function toServerAttachment(attachment: Attachment): Attachment {
  const { contentData, ...serverAttachment } = attachment;
  if (!contentData) return serverAttachment;

  const { externalFilePath = '', mimeType = '', title } = contentData;
  const isPictureOrVideo = attachment.contentType === 'CustomPractice';
  if (isPictureOrVideo) {
    const customPracticeId = contentData.customPracticeId ?? attachment.contentId;
    return { ...serverAttachment, sketchData: { mimeType, customPracticeId, externalFilePath, title } };
  }

  // A document without a stored location stops the whole conversion, because the error leaves
  // `map` in `withServerAttachments`.
  if (!isDocumentStored(attachment)) throw new Error('Failed to get AWS Data');

  const sessionEntityId = contentData.sessionEntityId ?? attachment.contentId;
  // The parts are joined without a separator: '/a/b.pdf' becomes 'standard/a/b.pdf'.
  const filePath = `standard${externalFilePath}`;
  const sessionData = { sessionEntityId, fullKey: filePath, resourceLocation: filePath };
  return { ...serverAttachment, sessionData };
}

/**
 * One address is enough, but the storage keys count only as a pair.
 */
function isDocumentStored({ awsData, sessionData }: Attachment): boolean {
  const hasAddress = !!(sessionData?.pdfUrl || sessionData?.resourceLocation);
  const hasStorageKeys = !!(awsData?.fullKey && awsData.awsDirectoryKey);
  return hasAddress || hasStorageKeys;
}

/** Leaves out the data that the app needs to show a file. The server has its own. */
export function withoutFileData(attachment: Attachment): Attachment {
  const serverAttachment = { ...attachment };
  for (const field of ['sketchData', 'sessionData', 'awsData', 'contentData'] as const) {
    delete serverAttachment[field];
  }
  return serverAttachment;
}
