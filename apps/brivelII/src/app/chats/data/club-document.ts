import type { Attachment, SessionData, SketchData } from '@common/wire/chats';
import type { CustomPractice, SessionEntity } from '@common/wire/club-folders';

const MAX_LOCAL_ID = 100_000;

/** Turns a document, picture or video of the club into an attachment. */
export function toAttachment(document: SessionEntity | CustomPractice): Attachment {
  const localId = 1 + Math.floor(Math.random() * MAX_LOCAL_ID);
  if ('customPracticeId' in document) {
    const { customPracticeId: contentId } = document;
    const sketchData: SketchData = document;
    return { localId, contentId, contentType: 'CustomPractice', contentData: document, sketchData };
  }
  const { sessionEntityId, pdfUrl, title, resourceLocation } = document;
  const sessionData: SessionData = {
    sessionEntityId,
    pdfUrl,
    title,
    resourceLocation,
    fullKey: resourceLocation,
  };
  return {
    localId,
    contentId: sessionEntityId,
    contentType: 'SessionEntity',
    contentData: document,
    sessionData,
  };
}
