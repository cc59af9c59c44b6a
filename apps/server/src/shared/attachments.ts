import {
  cleanFileName,
  maxUploadMegabytes,
  type UploadKind,
  uploadKind,
  uploadProblem,
} from '@common/uploads';
import type { AttachmentMethods, FileSetUp, FolderAttachment, SetUpResult } from '@common/wire/attachments';
import type { Attachment } from '@common/wire/chats';
import type { CustomPractice, SessionEntity } from '@common/wire/club-folders';
import { randomUUID } from 'node:crypto';
import { foldersOf } from '../club-folders/folders';
import { FolderAccess } from '../club-folders/record-access';
import {
  type Handlers,
  type Paths,
  Refusal,
  refuseUnless,
  type Session,
  type UntrustedId,
  type WithUntrustedIds,
} from '../handlers';
import { matchesId } from '../record-access';
import { areaState, type World } from '../world';
import { posterPath, storageOf } from './storage';

interface AnnouncedFile {
  userId: number;
  mimeType: string;
  /** The folder of the file, which only its sender knows until the file is saved. */
  directory: string;
  /** The address for the upload. No other file may be stored in the folder. */
  upload?: { fileName: string; address: string };
  session?: SessionEntity;
  sketch?: CustomPractice;
}

/** Attachments that have been announced but aren’t saved yet. */
const announcedFilesOf = areaState(() => new Set<AnnouncedFile>());

export const attachmentHandlers: Handlers<AttachmentMethods> = {
  setupSessionUpload: (asked, session) => announceFile(asked, session),
  setUpAwsSketch: (asked, session) => announceFile(asked, session),

  sketchSaveExternalFilePath: ({ customPracticeId, externalFilePath, title, objectData }, session) => {
    const sketch = saveMedia({ customPracticeId, externalFilePath, title }, session);
    if (sketch.sessionFolderId) {
      new FolderAccess(session).openFolderToFill(sketch.sessionFolderId);
      foldersOf(session.world).media.set(sketch.customPracticeId, sketch);
    }
    return { sketch, objectData };
  },
  lambdaResizeImages: ({ customPracticeId, objectData }, session) => ({
    sketch: ownUploadedMedia(session, customPracticeId),
    objectData,
  }),
  sketchTranscode: ({ customPracticeId, objectData }, session) => {
    const sketch = ownUploadedMedia(session, customPracticeId);
    session.world.push('transcodeComplete', session.club, { sketch }, [session.userId]);
    return { sketch, objectData };
  },

  folderAttachments: ({ attachments, sessionFolderId: named }, session) => {
    const { sessionFolderId } = new FolderAccess(session).openFolderToFill(named);
    for (const { sessionData } of attachments) {
      const document = saveDocument(sessionData, session);
      foldersOf(session.world).sessions.set(document.sessionEntityId, { ...document, sessionFolderId });
    }
    return {};
  },
  sessionSave: (sessionData, session) => ({ session: saveDocument(sessionData, session) }),
};

export const attachmentPaths = (world: World): Paths => ({
  /** Returns the upload address of an announced file. If the sender asks again, it is the same one. */
  'POST /companion': ({ fields: { fileName = '', type = '' }, userId }) => {
    const isIt = (file: AnnouncedFile) => file.userId === userId && isFileIn(file.directory, fileName);
    const file = [...announcedFilesOf(world)].find(isIt);
    refuseUnless(file?.mimeType === type, 'We can’t find this upload');
    file.upload ??= { fileName, address: storageOf(world).createUploadAddress(fileName, type) };
    refuseUnless(file.upload.fileName === fileName, 'We can’t find this upload');
    return { address: file.upload.address };
  },
});

function announceFile(asked: WithUntrustedIds<FileSetUp>, session: Session): SetUpResult {
  const { world, userId, clubRecord } = session;
  const { mimeType, fileSize, fileName, isClubDocs, objectData } = asked;
  const fault = uploadProblem(mimeType, fileSize, !!isClubDocs);
  if (fault === 'tooLarge') {
    throw new Refusal(`Files can be up to ${maxUploadMegabytes(uploadKind(mimeType) as UploadKind)} MB`);
  }

  refuseUnless(!fault, 'Only pictures, videos and PDFs can be uploaded');
  const folder = isClubDocs && new FolderAccess(session).openFolderToFill(objectData.sessionFolderId ?? 0);
  const directory = `clubs/${clubRecord.dravoVoucherId}/attachments/${randomUUID()}/originals`;
  const today = new Date().toLocaleDateString('en-GB');
  const common = {
    sessionFolderId: folder ? folder.sessionFolderId : 0,
    title: cleanFileName(fileName).replace(/\.(pdf|docx?|xlsx?)$/i, ''),
    madeDate: today,
    created: today,
    authorId: userId,
    externalFilePath: '',
  };
  const record = ['document', 'office'].includes(uploadKind(mimeType) ?? '')
    ? { session: { ...common, sessionEntityId: world.nextId('sessionEntity') } }
    : {
        sketch: { ...common, customPracticeId: world.nextId('customPractice'), mimeType, imageSource: '' },
      };
  announcedFilesOf(world).add({ userId, mimeType, directory, ...record });
  return { awsDirectoryKey: directory, fullKey: directory, objectData, ...record };
}

/**
 * Returns the file that is attached to a message, if the sender has just uploaded it, or if it is a document of the
 * club that they may open. Returns undefined for other files, such as forwarded ones.
 */
export function findAttachedFile(
  { contentType, contentId, sketchData, sessionData }: WithUntrustedIds<Attachment>,
  session: Session,
): Pick<Attachment, 'contentId' | 'sketchData' | 'sessionData'> | undefined {
  const isMedia = contentType === 'CustomPractice';
  const desk = new FolderAccess(session);
  const key = isMedia ? { customPracticeId: contentId } : { sessionEntityId: contentId };
  if (desk.isClubDocument(key)) {
    const file = desk.openFile(key);
    return 'customPracticeId' in file
      ? { contentId: file.customPracticeId, sketchData: file }
      : { contentId: file.sessionEntityId, sessionData: file };
  }

  const isTheirs = ({ userId, sketch, session: document }: AnnouncedFile) =>
    userId === session.userId &&
    matchesId(contentId, (isMedia ? sketch?.customPracticeId : document?.sessionEntityId) ?? 0);
  const isUploaded = [...announcedFilesOf(session.world)].some(isTheirs);
  if (isUploaded && isMedia) {
    const { externalFilePath = '', title = '' } = sketchData ?? {};
    const sketch = saveMedia({ customPracticeId: contentId, externalFilePath, title }, session);
    return { contentId: sketch.customPracticeId, sketchData: sketch };
  }
  if (isUploaded) {
    const { resourceLocation = '' } = sessionData ?? {};
    const document = saveDocument({ sessionEntityId: contentId, resourceLocation }, session);
    return { contentId: document.sessionEntityId, sessionData: document };
  }
  return undefined;
}

/** Opens a picture or video that the person has uploaded for a post. */
export function ownUploadedMedia(
  session: Session,
  customPracticeId: UntrustedId | undefined,
): CustomPractice {
  return findAnnouncedFile(session, ({ sketch }) =>
    matchesId(customPracticeId, sketch?.customPracticeId ?? 0),
  ).sketch!;
}

function saveMedia(
  {
    customPracticeId,
    externalFilePath,
    title,
  }: WithUntrustedIds<Pick<CustomPractice, 'customPracticeId' | 'externalFilePath' | 'title'>>,
  session: Session,
): CustomPractice {
  const { sketch, directory, mimeType } = findUploadedFile(session, externalFilePath, (file) =>
    matchesId(customPracticeId, file.sketch?.customPracticeId ?? 0),
  );
  refuseUnless(sketch, 'We can’t find this upload');
  const folder = directory.replace(/\/originals$/, '');
  const hasPicture = mimeType.startsWith('image') || !!storageOf(session.world).find(posterPath(folder));
  const imageSource = hasPicture ? `storage/${folder}/thumbnails/b.png` : '';
  return Object.assign(sketch, { externalFilePath, mimeType, imageSource, title: cleanFileName(title) });
}

/**
 * Stores a document that has been uploaded. The storage keeps uploaded files and those for reading under different
 * paths.
 */
function saveDocument(
  {
    sessionEntityId,
    resourceLocation,
  }: WithUntrustedIds<Pick<FolderAttachment['sessionData'], 'sessionEntityId' | 'resourceLocation'>>,
  session: Session,
) {
  const path = resourceLocation.replace(/^standard/, '');
  const file = findUploadedFile(session, path, (known) =>
    matchesId(sessionEntityId, known.session?.sessionEntityId ?? 0),
  );
  const storage = storageOf(session.world);
  storage.save(resourceLocation, file.mimeType, storage.find(path)!.content);
  const keys = { externalFilePath: path, resourceLocation, pdfUrl: resourceLocation, longStory: '' };
  return Object.assign(file.session!, keys);
}

function findAnnouncedFile(
  { world, userId }: Session,
  isAsked: (file: AnnouncedFile) => boolean,
): AnnouncedFile {
  const file = [...announcedFilesOf(world)].find((known) => known.userId === userId && isAsked(known));
  refuseUnless(file, 'We can’t find this upload');
  return file;
}

function findUploadedFile(
  session: Session,
  path: string,
  isAsked: (file: AnnouncedFile) => boolean,
): AnnouncedFile {
  const file = findAnnouncedFile(session, isAsked);
  refuseUnless(
    isFileIn(file.directory, path) && storageOf(session.world).find(path),
    'The file hasn’t been uploaded completely',
  );
  return file;
}

const isFileIn = (directory: string, path: string) =>
  path.startsWith(`${directory}/`) && /^[\w.-]+$/.test(path.slice(directory.length + 1));
