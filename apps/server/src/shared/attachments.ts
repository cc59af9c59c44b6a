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
import { areaState } from '../area-state';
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
import type { World } from '../world';
import { posterPath, storageOf } from './storage';

/** A file that somebody is about to upload, for example as an attachment of a chat message. */
interface AnnouncedFile {
  userId: number;
  mimeType: string;
  /** The folder for the file. Its name is secret, so that only the sender can upload a file there. */
  directory: string;
  /** The address for the upload. It stays the same if the app asks again, so only one file can be uploaded. */
  upload?: { fileName: string; address: string };
  session?: SessionEntity;
  sketch?: CustomPractice;
}

/** All files that somebody has announced since the server started. */
const announcedFilesOf = areaState(() => new Set<AnnouncedFile>());

export const attachmentHandlers: Handlers<AttachmentMethods> = {
  setupSessionUpload: announceFile,
  setUpAwsSketch: announceFile,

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

  folderAttachments: ({ attachments, sessionFolderId: requestedId }, session) => {
    const { sessionFolderId } = new FolderAccess(session).openFolderToFill(requestedId);
    for (const { sessionData } of attachments) {
      const document = saveDocument(sessionData, session);
      foldersOf(session.world).sessions.set(document.sessionEntityId, { ...document, sessionFolderId });
    }
    return {};
  },
  sessionSave: (sessionData, session) => ({ session: saveDocument(sessionData, session) }),
};

export const attachmentPaths = (world: World): Paths => ({
  /** Returns the address to which the app uploads a file. If the app asks again, it gets the same address. */
  'POST /companion': ({ fields: { fileName = '', type = '' }, userId }) => {
    const file = [...announcedFilesOf(world)].find(
      (announced) => announced.userId === userId && isFileIn(announced.directory, fileName),
    );
    refuseUnless(file?.mimeType === type, 'We can’t find this upload');
    file.upload ??= { fileName, address: storageOf(world).createUploadAddress(fileName, type) };
    const isSameFile = file.upload.fileName === fileName;
    refuseUnless(isSameFile, 'We can’t find this upload');
    return { address: file.upload.address };
  },
});

/** Prepares the upload of a file, and returns the folder for it. */
function announceFile(request: WithUntrustedIds<FileSetUp>, session: Session): SetUpResult {
  const { world, userId, clubRecord } = session;
  const { mimeType, fileSize, fileName, isClubDocs, objectData } = request;
  const problem = uploadProblem(mimeType, fileSize, !!isClubDocs);
  if (problem === 'tooLarge') {
    throw new Refusal(`Files can be up to ${maxUploadMegabytes(uploadKind(mimeType) as UploadKind)} MB`);
  }

  refuseUnless(!problem, 'Only pictures, videos and PDFs can be uploaded');
  const folder = isClubDocs && new FolderAccess(session).openFolderToFill(objectData.sessionFolderId ?? 0);
  const directory = `clubs/${clubRecord.dravoVoucherId}/attachments/${randomUUID()}/originals`;
  const today = new Date().toLocaleDateString('en-GB');
  const details = {
    sessionFolderId: folder ? folder.sessionFolderId : 0,
    title: cleanFileName(fileName).replace(/\.(pdf|docx?|xlsx?|csv)$/i, ''),
    madeDate: today,
    created: today,
    authorId: userId,
    externalFilePath: '',
  };
  const isDocument = ['document', 'office'].includes(uploadKind(mimeType) ?? '');
  const record = isDocument
    ? { session: { ...details, sessionEntityId: world.nextId('sessionEntity') } }
    : {
        sketch: { ...details, customPracticeId: world.nextId('customPractice'), mimeType, imageSource: '' },
      };
  announcedFilesOf(world).add({ userId, mimeType, directory, ...record });
  return { awsDirectoryKey: directory, fullKey: directory, objectData, ...record };
}

/**
 * Finds a file that somebody attaches to a message. It can be a document of the club that the sender may open, or a
 * file that the sender has just uploaded. Returns undefined for all other files, such as forwarded ones.
 */
export function findAttachedFile(
  { contentType, contentId, sketchData, sessionData }: WithUntrustedIds<Attachment>,
  session: Session,
): Pick<Attachment, 'contentId' | 'sketchData' | 'sessionData'> | undefined {
  const isMedia = contentType === 'CustomPractice';
  const folderAccess = new FolderAccess(session);
  const key = isMedia ? { customPracticeId: contentId } : { sessionEntityId: contentId };
  if (folderAccess.isClubDocument(key)) {
    const file = folderAccess.openFile(key);
    return 'customPracticeId' in file
      ? { contentId: file.customPracticeId, sketchData: file }
      : { contentId: file.sessionEntityId, sessionData: file };
  }

  const isAttachment = ({ userId, sketch, session: document }: AnnouncedFile) => {
    const id = isMedia ? sketch?.customPracticeId : document?.sessionEntityId;
    return userId === session.userId && matchesId(contentId, id ?? 0);
  };
  const isOwnUpload = [...announcedFilesOf(session.world)].some(isAttachment);
  if (!isOwnUpload) return undefined;

  if (isMedia) {
    const { externalFilePath = '', title = '' } = sketchData ?? {};
    const sketch = saveMedia({ customPracticeId: contentId, externalFilePath, title }, session);
    return { contentId: sketch.customPracticeId, sketchData: sketch };
  }
  const { resourceLocation = '' } = sessionData ?? {};
  const document = saveDocument({ sessionEntityId: contentId, resourceLocation }, session);
  return { contentId: document.sessionEntityId, sessionData: document };
}

/** Finds a picture or video that the person has uploaded for a post. */
export function ownUploadedMedia(
  session: Session,
  customPracticeId: UntrustedId | undefined,
): CustomPractice {
  const file = findAnnouncedFile(session, ({ sketch }) =>
    matchesId(customPracticeId, sketch?.customPracticeId ?? 0),
  );
  return file.sketch!;
}

/** Saves the record of a picture or video after its upload. */
function saveMedia(
  request: WithUntrustedIds<Pick<CustomPractice, 'customPracticeId' | 'externalFilePath' | 'title'>>,
  session: Session,
): CustomPractice {
  const { customPracticeId, externalFilePath, title } = request;
  const { sketch, directory, mimeType } = findUploadedFile(session, externalFilePath, (file) =>
    matchesId(customPracticeId, file.sketch?.customPracticeId ?? 0),
  );
  refuseUnless(sketch, 'We can’t find this upload');
  const folder = directory.replace(/\/originals$/, '');
  const isPicture = mimeType.startsWith('image');
  const hasPreview = isPicture || !!storageOf(session.world).find(posterPath(folder));
  const imageSource = hasPreview ? `storage/${folder}/thumbnails/b.png` : '';
  return Object.assign(sketch, { externalFilePath, mimeType, imageSource, title: cleanFileName(title) });
}

/**
 * Saves the record of a document after its upload. The app reads the document at another path than the one to which it
 * was uploaded.
 */
function saveDocument(
  request: WithUntrustedIds<Pick<FolderAttachment['sessionData'], 'sessionEntityId' | 'resourceLocation'>>,
  session: Session,
) {
  const { sessionEntityId, resourceLocation: readingPath } = request;
  const uploadPath = readingPath.replace(/^standard/, '');
  const file = findUploadedFile(session, uploadPath, (announced) =>
    matchesId(sessionEntityId, announced.session?.sessionEntityId ?? 0),
  );
  const storage = storageOf(session.world);
  const { content } = storage.find(uploadPath)!;
  storage.save(readingPath, file.mimeType, content);
  return Object.assign(file.session!, {
    externalFilePath: uploadPath,
    resourceLocation: readingPath,
    pdfUrl: readingPath,
    longStory: '',
  });
}

/** Finds a file for which the person has prepared an upload. */
function findAnnouncedFile(
  { world, userId }: Session,
  isRequested: (file: AnnouncedFile) => boolean,
): AnnouncedFile {
  const ownFiles = [...announcedFilesOf(world)].filter((announced) => announced.userId === userId);
  const file = ownFiles.find(isRequested);
  refuseUnless(file, 'We can’t find this upload');
  return file;
}

/** Like `findAnnouncedFile`, but refuses the request if the file hasn’t been uploaded yet. */
function findUploadedFile(
  session: Session,
  path: string,
  isRequested: (file: AnnouncedFile) => boolean,
): AnnouncedFile {
  const file = findAnnouncedFile(session, isRequested);
  const isUploaded = isFileIn(file.directory, path) && !!storageOf(session.world).find(path);
  refuseUnless(isUploaded, 'The file hasn’t been uploaded completely');
  return file;
}

/** Whether a path is that of a file directly in this directory. */
function isFileIn(directory: string, path: string): boolean {
  const fileName = path.slice(directory.length + 1);
  return path.startsWith(`${directory}/`) && /^[\w.-]+$/.test(fileName);
}
