import type { Attachment } from '@common/wire/chats';
import { refuseUnless, type Session, type WithUntrustedIds } from '../handlers';
import { defineRecordAccess } from '../record-access';
import { findAttachedFile } from '../shared/attachments';
import { chatsOf } from './state';

/**
 * Finds a file that somebody attaches to a message. It may be their own, a document that they may open, or a file that
 * was sent to them.
 */
export function attachedFile(
  session: Session,
  attachment: WithUntrustedIds<Attachment>,
): Pick<Attachment, 'contentType' | 'contentId' | 'sketchData' | 'sessionData'> {
  const { contentType, sketchData, sessionData } = attachment;
  const contentId = Number(attachment.contentId);
  const hasReceivedFile = wasSentTo(session, contentType, contentId);
  // If a file is forwarded, the request contains only its id, because the server already has the file.
  const isForwarded = hasReceivedFile && !sketchData && !sessionData;
  if (isForwarded) return { contentType, contentId };

  const ownFile = findAttachedFile(attachment, session);
  if (ownFile) return { contentType, ...ownFile };

  refuseUnless(hasReceivedFile, 'We can’t find this file');
  return { contentType, contentId };
}

/** Whether a file was in a message that the person may read. */
const wasSentTo = (
  { world, userId }: Session,
  contentType: Attachment['contentType'],
  contentId: number,
): boolean => chatsOf(world).hasReceivedFile({ contentType, contentId }, userId);

/** Finds a picture that was in a message to the person. */
export const sentPicture = defineRecordAccess(
  'picture',
  ({ world }, id) => chatsOf(world).sketches.get(id),
  (session, { customPracticeId }) => wasSentTo(session, 'CustomPractice', customPracticeId),
);
export const sentDocument = defineRecordAccess(
  'document',
  ({ world }, id) => chatsOf(world).sessions.get(id),
  (session, { sessionEntityId }) => wasSentTo(session, 'SessionEntity', sessionEntityId),
);
