import type { Attachment } from '@common/wire/chats';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { findAttachedFile } from '../shared/attachments';
import { chatsOf } from './state';

/**
 * Opens a file that somebody attaches to a message: their own, a document that they may open, or a file that was sent
 * to them.
 */
export function attachedFile(
  session: Session,
  attachment: WithUntrustedIds<Attachment>,
): Pick<Attachment, 'contentType' | 'contentId' | 'sketchData' | 'sessionData'> {
  const { contentType, sketchData, sessionData } = attachment;
  const contentId = Number(attachment.contentId);
  const wasSent = isSent(contentType, contentId, session);
  // To forward a photo, the app sends only its id, because the server has the rest.
  if (wasSent && !sketchData && !sessionData) return { contentType, contentId };

  const own = findAttachedFile(attachment, session);
  if (own) return { contentType, ...own };

  refuseUnless(wasSent, 'We can’t find this file');
  return { contentType, contentId };
}

const isSent = (contentType: Attachment['contentType'], contentId: number, { world, userId }: Session) =>
  chatsOf(world).hasReceivedFile({ contentType, contentId }, userId);

/** Opens a picture that was in a message to the person. */
export const sentPicture = defineRecordAccess(
  'picture',
  ({ world }, id) => chatsOf(world).sketches.get(id),
  (session, { customPracticeId }) => isSent('CustomPractice', customPracticeId, session),
);
export const sentDocument = defineRecordAccess(
  'document',
  ({ world }, id) => chatsOf(world).sessions.get(id),
  (session, { sessionEntityId }) => isSent('SessionEntity', sessionEntityId, session),
);
