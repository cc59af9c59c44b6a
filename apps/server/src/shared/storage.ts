import { decodeUriSafely } from '@common/parse-url';
import {
  maxUploadMegabytes,
  UPLOAD_CHUNK_BYTES,
  uploadKind,
  uploadProblem,
  type UploadKind,
} from '@common/uploads';
import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { areaState } from '../area-state';
import { allowUpload, FileResponse, refuseUnless, StatusRefusal, type Paths } from '../handlers';
import type { World } from '../world';

interface Upload {
  path: string;
  type: string;
  parts: Map<number, Buffer>;
  /** The first picture of a video, which the app sends together with the video. */
  poster?: Buffer;
}

/** The longer side of each kind of thumbnail, in pixels. */
const THUMBNAIL_SIZES: Record<string, number> = { a: 200, b: 900, c: 900, d: 320, original: 1600 };

/**
 * The sizes in which pages can request a picture, such as "?size=720". There are only a few, because the server keeps
 * each smaller picture in its memory.
 */
const PICTURE_SIZES = [240, 720, 1440];

/**
 * Stores uploaded files. The app sends a file in several parts, and repeats a part if it fails. Everybody who knows the
 * path of a file can read the file, so each path has to contain something random.
 */
export class MediaStorage {
  private readonly files = new Map<string, FileResponse | (() => FileResponse)>();
  private readonly uploads = new Map<string, Upload>();
  /**
   * The number of parts of each finished upload. If the app hasn’t received the last answer, it asks again which parts
   * have arrived.
   */
  private readonly completedUploads = new Map<string, number>();
  private readonly smallerPictures = new WeakMap<
    FileResponse,
    Map<number, Promise<FileResponse | undefined>>
  >();

  /** Returns the address to which the app has to send a file, so that it is stored under this path. */
  createUploadAddress(path: string, type: string): string {
    const token = randomUUID();
    this.uploads.set(token, { path, type, parts: new Map() });
    return `/storage/uploads/${token}`;
  }

  save(path: string, type: string, content: string | Buffer): void {
    this.files.set(path, new FileResponse(type, content));
  }

  /** Adds a file that is only created when somebody reads it for the first time. */
  saveWhenNeeded(path: string, createFile: () => FileResponse): void {
    this.files.set(path, createFile);
  }

  find(path: string): FileResponse | undefined {
    const fileOrCreator = this.files.get(path);
    if (typeof fileOrCreator !== 'function') return fileOrCreator;

    const file = fileOrCreator();
    this.files.set(path, file);
    return file;
  }

  /** Returns a file or a thumbnail. If `size` is one of `PICTURE_SIZES`, a picture is made smaller. */
  async read(path: string, size = 0): Promise<FileResponse> {
    const file = this.find(path) ?? (await this.createThumbnail(path));
    if (!file) throw new StatusRefusal(404, 'We can’t find this file');
    if (!PICTURE_SIZES.includes(size)) return file;

    const pictureBySize =
      this.smallerPictures.get(file) ?? new Map<number, Promise<FileResponse | undefined>>();
    this.smallerPictures.set(file, pictureBySize);
    const smallerPicture = pictureBySize.get(size) ?? shrinkPicture(file, size);
    pictureBySize.set(size, smallerPicture);
    const picture = await smallerPicture;
    return picture ?? file;
  }

  /** The paths of all files in a folder. */
  pathsIn(folder: string): string[] {
    return [...this.files.keys()].filter((path) => path.startsWith(`${folder}/`));
  }

  /** The size of all files in a folder, in bytes. */
  sizeOfFolder(folder: string): number {
    const sizes = this.pathsIn(folder).map((path) => this.find(path)?.content.length ?? 0);
    return sizes.reduce((total, size) => total + size, 0);
  }

  copyFolder(folder: string, newFolder: string): void {
    for (const path of this.pathsIn(folder)) {
      const file = this.find(path);
      if (file) {
        const pathInFolder = path.slice(folder.length);
        this.files.set(newFolder + pathInFolder, file);
      }
    }
  }

  /** Deletes a file, or a folder with all its files. */
  remove(fileOrFolder: string): void {
    this.files.delete(fileOrFolder);
    for (const path of this.pathsIn(fileOrFolder)) {
      this.files.delete(path);
    }
  }

  /** The numbers of the parts that have already arrived. */
  receivedParts(token: string): number[] {
    const completedCount = this.completedUploads.get(token);
    if (completedCount) return [...Array(completedCount).keys()];

    return [...this.findUpload(token).parts.keys()];
  }

  /** Stores one part of a file. Its name is a number, or "poster" for the first picture of a video. */
  receivePart(token: string, part: string, content: Buffer): void {
    if (this.completedUploads.has(token)) return;

    const upload = this.findUpload(token);
    if (part === 'poster') {
      upload.poster = content;
      return;
    }

    const partNumber = Number(part);
    const isNumber = /^\d+$/.test(part);
    const endOfPart = partNumber * UPLOAD_CHUNK_BYTES + content.length;
    const maxBytes = maxUploadMegabytes(uploadKind(upload.type) as UploadKind) * 1_000_000;
    if (!isNumber || endOfPart > maxBytes) throw new StatusRefusal(413, 'The file is too large');

    upload.parts.set(partNumber, content);
  }

  /** Joins the parts of an upload to a file. From then on, the file can be read. */
  completeUpload(token: string): void {
    if (this.completedUploads.has(token)) return;

    const { path, type, parts, poster } = this.findUpload(token);
    const orderedParts = Array.from({ length: parts.size }, (_, number) => parts.get(number));
    const isIncomplete = orderedParts.some((part, index) => {
      const isLast = index === parts.size - 1;
      return !part || (!isLast && part.length !== UPLOAD_CHUNK_BYTES);
    });
    if (isIncomplete) throw new StatusRefusal(409, 'Part of the file is missing');

    const content = Buffer.concat(orderedParts as Buffer[]);
    const isAllowed = !uploadProblem(type, content.length, true);
    if (!isAllowed || !isContentOfType(type, content)) {
      this.uploads.delete(token);
      throw new StatusRefusal(415, 'The content of this file doesn’t match its name');
    }

    this.save(path, type, content);
    if (poster) {
      this.save(posterPath(folderOf(path)), 'image/jpeg', poster);
    }
    this.uploads.delete(token);
    this.completedUploads.set(token, parts.size);
  }

  /** Creates the thumbnail for this path, and stores it. Returns undefined if that isn’t possible. */
  private async createThumbnail(path: string): Promise<FileResponse | undefined> {
    const [, folder = '', name = ''] = /^(.*)\/thumbnails\/(\w+)\.png$/.exec(path) ?? [];
    const maxSide = Object.hasOwn(THUMBNAIL_SIZES, name) ? THUMBNAIL_SIZES[name] : undefined;
    if (!folder || !maxSide) return undefined;

    const originalPath = this.pathsIn(`${folder}/originals`).find((file) => !file.endsWith('/poster.jpg'));
    const original = this.find(posterPath(folder)) ?? this.find(originalPath ?? '');
    if (!original) return undefined;

    const thumbnail = await shrinkPicture(original, maxSide);
    if (thumbnail) {
      this.files.set(path, thumbnail);
    }
    return thumbnail;
  }

  private findUpload(token: string): Upload {
    const upload = this.uploads.get(token);
    if (!upload) throw new StatusRefusal(410, 'This upload has expired. Please start again.');
    return upload;
  }
}

/** Returns undefined if the file is no picture, or can’t be read. */
async function shrinkPicture(
  { type, content }: FileResponse,
  maxSide: number,
): Promise<FileResponse | undefined> {
  if (!type.startsWith('image/')) return undefined;
  const picture = await sharp(Buffer.isBuffer(content) ? content : Buffer.from(content))
    .rotate()
    .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
    .webp()
    .toBuffer()
    .catch(() => undefined);
  return picture && new FileResponse('image/webp', picture);
}

export const storageOf = areaState(() => new MediaStorage());

const folderOf = (path: string) => path.replace(/\/originals\/[^/]*$/, '');
export const posterPath = (folder: string) => `${folder}/originals/poster.jpg`;

/** The first bytes of Word and Excel files, of WebM and Ogg videos, and of common pictures. */
const OFFICE_START = /^(PK\x03\x04|\xd0\xcf\x11\xe0)/;
const VIDEO_START = /^(\x1aE\xdf\xa3|OggS)/;
const PICTURE_START = /^(\x89PNG|\xff\xd8\xff|GIF8|BM|RIFF....WEBP)/s;

/** Whether a file really has the type that the app has named. The first bytes of a file show this. */
function isContentOfType(type: string, content: Buffer): boolean {
  const start = content.subarray(0, 1024).toString('latin1');
  // MP4 videos and HEIC pictures begin like this.
  const isMp4OrHeic = start.slice(4, 8) === 'ftyp';
  const kind = uploadKind(type);
  if (kind === 'document') return start.includes('%PDF-');
  // A CSV file is a text, which has no certain beginning but contains no zero byte.
  if (/^text\/csv/i.test(type)) return !content.includes(0);
  if (kind === 'office') return OFFICE_START.test(start);
  if (kind === 'video') return isMp4OrHeic || VIDEO_START.test(start);
  if (/svg/.test(type)) return /<svg[\s>]/.test(start);
  return isMp4OrHeic || PICTURE_START.test(start);
}

/** Reads a cropped picture from a form field, in which it is encoded as base64. */
export function parseCroppedPicture(text = ''): FileResponse {
  const content = Buffer.from(decodeUriSafely(text), 'base64');
  const type = typeOfPicture(content);
  refuseUnless(!uploadProblem(type, content.length), 'This isn’t a picture');
  return new FileResponse(type, content);
}

/** Returns an empty text if the content is neither a PNG nor a JPEG. */
function typeOfPicture(content: Buffer): string {
  const start = content.subarray(0, 4).toString('latin1');
  if (start === '\x89PNG') return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  return '';
}

export const storagePaths = (world: World): Paths => {
  const storage = storageOf(world);
  return {
    'GET /storage/uploads/': ({ subpath }) => ({ parts: storage.receivedParts(subpath) }),
    'PUT /storage/uploads/': allowUpload(({ subpath, body }) => {
      const [token = '', part = ''] = subpath.split('/');
      storage.receivePart(token, part, body);
      return '';
    }),
    'POST /storage/uploads/': ({ subpath }) => {
      storage.completeUpload(subpath);
      return '';
    },
  };
};
