import { cleanFileName, largestUpload, uploadFault, type UploadKind, uploadKind } from '@common/uploads';
import type { AttachmentMethods, FileSetUp, FolderAttachment, SetUpResult } from '@common/wire/attachments';
import type { Attachment } from '@common/wire/chats';
import type { CustomPractice, FolderFileKey, SessionEntity } from '@common/wire/club-folders';
import { randomUUID } from 'node:crypto';
import { FolderDesk, foldersOf } from '../club-folders/folders';
import { type Handlers, insist, type Paths, Refusal, type Session } from '../handlers';
import { areaState, type World } from '../world';
import { posterOf, storageOf } from './storage';

interface Announced {
  userId: number;
  mimeType: string;
  /** Only its sender knows it until the file is saved. */
  directory: string;
  /** Where it goes. Nothing else comes into its folder. */
  upload?: { fileName: string; address: string };
  session?: SessionEntity;
  sketch?: CustomPractice;
}

/** Files that somebody attaches, from when they were announced until they are saved. */
const announcedIn = areaState(() => new Set<Announced>());

export const attachmentHandlers: Handlers<AttachmentMethods> = {
  setupSessionUpload: (asked, session) => announce(asked, session),
  setUpAwsSketch: (asked, session) => announce(asked, session),

  sketchSaveExternalFilePath: ({ customPracticeId, externalFilePath, title, objectData }, session) => {
    const sketch = saveMedia({ customPracticeId, externalFilePath, title }, session);
    if (sketch.sessionFolderId) {
      new FolderDesk(session).target(sketch.sessionFolderId);
      foldersOf(session.world).media.set(customPracticeId, sketch);
    }
    return { sketch, objectData };
  },
  lambdaResizeImages: ({ customPracticeId, objectData }, session) => ({
    sketch: own(session, ({ sketch }) => sketch?.customPracticeId === customPracticeId).sketch!,
    objectData,
  }),
  sketchTranscode: ({ customPracticeId, objectData }, session) => {
    const sketch = own(session, (file) => file.sketch?.customPracticeId === customPracticeId).sketch!;
    session.world.push('transcodeComplete', session.club, { sketch }, [session.userId]);
    return { sketch, objectData };
  },

  folderAttachments: ({ attachments, sessionFolderId }, session) => {
    new FolderDesk(session).target(sessionFolderId);
    for (const { sessionData } of attachments) {
      const document = saveDocument(sessionData, session);
      foldersOf(session.world).sessions.set(document.sessionEntityId, { ...document, sessionFolderId });
    }
    return {};
  },
  sessionSave: (sessionData, session) => ({ session: saveDocument(sessionData, session) }),
};

export const attachmentPaths = (world: World): Paths => ({
  /** Gives who announced a file its address at the media storage: the same one when they ask again. */
  'POST /companion': ({ fields: { fileName = '', type = '' }, userId }) => {
    const isIt = (file: Announced) => file.userId === userId && isIn(file.directory, fileName);
    const file = [...announcedIn(world)].find(isIt);
    insist(file?.mimeType === type, 'There is no such upload');
    file.upload ??= { fileName, address: storageOf(world).expect(fileName, type) };
    insist(file.upload.fileName === fileName, 'There is no such upload');
    return { address: file.upload.address };
  },
});

function announce(asked: FileSetUp, session: Session): SetUpResult {
  const { world, userId, clubRecord } = session;
  const { mimeType, fileSize, fileName, isClubDocs, objectData } = asked;
  const fault = uploadFault(mimeType, fileSize);
  if (fault === 'tooLarge') {
    throw new Refusal(`Files may have up to ${largestUpload(uploadKind(mimeType) as UploadKind)} MB`);
  }
  insist(!fault, 'Only pictures, videos and PDFs can be uploaded');
  const folder = isClubDocs && new FolderDesk(session).target(objectData.sessionFolderId ?? 0);
  const directory = `clubs/${clubRecord.dravoVoucherId}/attachments/${randomUUID()}/originals`;
  const today = new Date().toLocaleDateString('en-GB');
  const common = {
    sessionFolderId: folder ? folder.sessionFolderId : 0,
    title: cleanFileName(fileName).replace(/\.pdf$/i, ''),
    madeDate: today,
    created: today,
    authorId: userId,
    externalFilePath: '',
  };
  const record =
    uploadKind(mimeType) === 'document'
      ? { session: { ...common, sessionEntityId: world.nextId('sessionEntity') } }
      : {
          sketch: { ...common, customPracticeId: world.nextId('customPractice'), mimeType, imageSource: '' },
        };
  announcedIn(world).add({ userId, mimeType, directory, ...record });
  return { awsDirectoryKey: directory, fullKey: directory, objectData, ...record };
}

/**
 * A file as a message carries it: one that its sender has just uploaded, or a document of the club that the sender
 * may open. Nothing for any other, such as one that is sent on.
 */
export function fileOfMessage(
  { contentType, contentId, sketchData, sessionData }: Attachment,
  session: Session,
): Pick<Attachment, 'sketchData' | 'sessionData'> | undefined {
  const isMedia = contentType === 'CustomPractice';
  const isUploaded = [...announcedIn(session.world)].some(
    ({ userId, sketch, session: document }) =>
      userId === session.userId &&
      contentId === (isMedia ? sketch?.customPracticeId : document?.sessionEntityId),
  );
  if (isUploaded && isMedia) {
    const { externalFilePath = '', title = '' } = sketchData ?? {};
    return { sketchData: saveMedia({ customPracticeId: contentId, externalFilePath, title }, session) };
  }
  if (isUploaded) {
    const { resourceLocation = '' } = sessionData ?? {};
    const key = { sessionEntityId: contentId, resourceLocation, fullKey: resourceLocation };
    return { sessionData: saveDocument(key, session) };
  }
  const all = foldersOf(session.world);
  if (!(isMedia ? all.media : all.sessions).has(contentId)) return undefined;
  const file = new FolderDesk(session).file(
    (isMedia ? { customPracticeId: contentId } : { sessionEntityId: contentId }) as FolderFileKey,
  );
  return isMedia ? { sketchData: file as CustomPractice } : { sessionData: file as SessionEntity };
}

/** A picture or a video that somebody uploaded for a post. */
export function uploadedMedia(customPracticeId: number, session: Session): CustomPractice | undefined {
  return own(session, ({ sketch }) => sketch?.customPracticeId === customPracticeId).sketch;
}

function saveMedia(
  {
    customPracticeId,
    externalFilePath,
    title,
  }: Pick<CustomPractice, 'customPracticeId' | 'externalFilePath' | 'title'>,
  session: Session,
): CustomPractice {
  const { sketch, directory, mimeType } = arrived(session, externalFilePath, (file) => {
    return file.sketch?.customPracticeId === customPracticeId;
  });
  insist(sketch, 'There is no such upload');
  const folder = directory.replace(/\/originals$/, '');
  const hasPicture = mimeType.startsWith('image') || !!storageOf(session.world).find(posterOf(folder));
  const imageSource = hasPicture ? `storage/${folder}/thumbnails/b.png` : '';
  return Object.assign(sketch, { externalFilePath, mimeType, imageSource, title: cleanFileName(title) });
}

/** The bucket keeps what is ready to be read apart from what was sent. */
function saveDocument(
  { sessionEntityId, resourceLocation }: FolderAttachment['sessionData'],
  session: Session,
) {
  const path = resourceLocation.replace(/^standard/, '');
  const file = arrived(session, path, (known) => known.session?.sessionEntityId === sessionEntityId);
  const storage = storageOf(session.world);
  storage.save(resourceLocation, file.mimeType, storage.find(path)!.content);
  const keys = { externalFilePath: path, resourceLocation, pdfUrl: resourceLocation, longStory: '' };
  return Object.assign(file.session!, keys);
}

function own({ world, userId }: Session, isAsked: (file: Announced) => boolean): Announced {
  const file = [...announcedIn(world)].find((known) => known.userId === userId && isAsked(known));
  insist(file, 'There is no such upload');
  return file;
}

function arrived(session: Session, path: string, isAsked: (file: Announced) => boolean): Announced {
  const file = own(session, isAsked);
  insist(isIn(file.directory, path) && storageOf(session.world).find(path), 'The file has not arrived');
  return file;
}

const isIn = (directory: string, path: string) =>
  path.startsWith(`${directory}/`) && /^[\w.-]+$/.test(path.slice(directory.length + 1));
