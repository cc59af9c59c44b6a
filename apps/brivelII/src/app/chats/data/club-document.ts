/*
 * Wraps a session entity or a custom practice in the attachment shape of chats, with a random
 * local id and the source object itself as its content data.
 */
import type { Attachment } from '@common/wire/chats';
import type { CustomPractice, SessionEntity } from '@common/wire/club-folders';

const MAX_LOCAL_ID = 100_000;

/** Turns a document, picture or video of the club into an attachment. */
export function toAttachment(document: SessionEntity | CustomPractice): Attachment {
  // Only the presence of the key decides, so an object whose customPracticeId is undefined still
  // takes the media branch.
  return 'customPracticeId' in document ? attachmentOfMedia(document) : attachmentOfDocument(document);
}

function attachmentOfMedia(media: CustomPractice): Attachment {
  return {
    localId: randomLocalId(),
    contentId: media.customPracticeId,
    contentType: 'CustomPractice',
    contentData: media,
    sketchData: media,
  };
}

function attachmentOfDocument(document: SessionEntity): Attachment {
  const { sessionEntityId, pdfUrl, title, resourceLocation } = document;
  return {
    localId: randomLocalId(),
    contentId: sessionEntityId,
    contentType: 'SessionEntity',
    contentData: document,
    sessionData: { sessionEntityId, pdfUrl, title, resourceLocation, fullKey: resourceLocation },
  };
}

/**
 * Gives whole numbers from 1 to 100,000: a random value of 0.5 becomes 50,001, and 0 becomes 1.
 */
const randomLocalId = () => 1 + Math.floor(Math.random() * MAX_LOCAL_ID);
