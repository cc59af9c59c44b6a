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
import { allowUpload, FileResponse, refuseUnless, StatusRefusal, type Paths } from '../handlers';
import { areaState, type World } from '../world';

interface Upload {
  path: string;
  type: string;
  parts: Map<number, Buffer>;
  /** The first picture of a video. The device that sends the video creates it. */
  poster?: Buffer;
}

/** The longer side of each thumbnail, in pixels. */
const THUMBNAIL_SIZES: Record<string, number> = { a: 200, b: 900, c: 900, d: 320, original: 1600 };

/**
 * The sizes in which any other picture can be requested, such as "?size=720". Others aren’t allowed, because they could
 * fill the memory.
 */
const PICTURE_SIZES = [240, 720, 1440];

/**
 * The storage for uploaded files. An upload address accepts one file, in several parts that can be repeated after a
 * failure. Anybody who knows the path of a stored file can read it, so paths contain something random.
 */
export class MediaStorage {
  private readonly files = new Map<string, FileResponse | (() => FileResponse)>();
  private readonly uploads = new Map<string, Upload>();
  /** The number of parts of each finished upload, for devices that ask again because the last answer got lost. */
  private readonly completedUploads = new Map<string, number>();
  private readonly smallerPictures = new WeakMap<
    FileResponse,
    Map<number, Promise<FileResponse | undefined>>
  >();

  /** Returns the address to which the file for this path has to be sent. */
  createUploadAddress(path: string, type: string): string {
    const token = randomUUID();
    this.uploads.set(token, { path, type, parts: new Map() });
    return `/storage/uploads/${token}`;
  }

  save(path: string, type: string, content: string | Buffer): void {
    this.files.set(path, new FileResponse(type, content));
  }

  /** Adds a file that is only created when somebody needs it. */
  saveWhenNeeded(path: string, make: () => FileResponse): void {
    this.files.set(path, make);
  }

  find(path: string): FileResponse | undefined {
    const file = this.files.get(path);
    if (typeof file !== 'function') return file;
    const made = file();
    this.files.set(path, made);
    return made;
  }

  /** Returns a file or a thumbnail. With a size, the longer side of a picture has at most that many pixels. */
  async read(path: string, size = 0): Promise<FileResponse> {
    const [, folder = '', name = ''] = /^(.*)\/thumbnails\/(\w+)\.png$/.exec(path) ?? [];
    const file = this.find(path) ?? (folder && (await this.createThumbnail(folder, name)));
    if (!file) throw new StatusRefusal(404, 'We can’t find this file');
    if (!PICTURE_SIZES.includes(size)) return file;

    const known = this.smallerPictures.get(file) ?? new Map<number, Promise<FileResponse | undefined>>();
    this.smallerPictures.set(file, known);
    const small = known.get(size) ?? shrinkPicture(file, size);
    known.set(size, small);
    return (await small) ?? file;
  }

  /** The paths of all files in a folder. */
  pathsIn(folder: string): string[] {
    return [...this.files.keys()].filter((path) => path.startsWith(`${folder}/`));
  }

  /** The size of all files in a folder, in bytes. */
  sizeOfFolder(folder: string): number {
    return this.pathsIn(folder).reduce((size, path) => size + (this.find(path)?.content.length ?? 0), 0);
  }

  copyFolder(folder: string, to: string): void {
    for (const path of this.pathsIn(folder)) {
      const file = this.find(path);
      if (file) {
        this.files.set(to + path.slice(folder.length), file);
      }
    }
  }

  /** Deletes a file, or a folder with all its files. */
  remove(folder: string): void {
    this.files.delete(folder);
    for (const path of this.pathsIn(folder)) {
      this.files.delete(path);
    }
  }

  /** The numbers of the parts that have already arrived. */
  receivedParts(token: string): number[] {
    const all = this.completedUploads.get(token);
    if (all) return [...Array(all).keys()];
    return [...this.findUpload(token).parts.keys()];
  }

  receivePart(token: string, part: string, content: Buffer): void {
    if (this.completedUploads.has(token)) return;

    const upload = this.findUpload(token);
    if (part === 'poster') {
      upload.poster = content;
      return;
    }

    const number = Number(part);
    const largest = maxUploadMegabytes(uploadKind(upload.type) as UploadKind) * 1_000_000;
    if (!/^\d+$/.test(part) || number * UPLOAD_CHUNK_BYTES + content.length > largest) {
      throw new StatusRefusal(413, 'The file is too large');
    }
    upload.parts.set(number, content);
  }

  /** Joins the parts of an upload. Before that, nobody can read the file. */
  completeUpload(token: string): void {
    if (this.completedUploads.has(token)) return;

    const { path, type, parts, poster } = this.findUpload(token);
    const ordered = Array.from({ length: parts.size }, (_, number) => parts.get(number));
    if (ordered.some((part, at) => !part || (at < parts.size - 1 && part.length !== UPLOAD_CHUNK_BYTES))) {
      throw new StatusRefusal(409, 'Part of the file is missing');
    }

    const content = Buffer.concat(ordered as Buffer[]);
    if (uploadProblem(type, content.length, true) || !isContentOfType(type, content)) {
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

  /** Creates a thumbnail when it is first needed. */
  private async createThumbnail(folder: string, name: string): Promise<FileResponse | undefined> {
    const longest = Object.hasOwn(THUMBNAIL_SIZES, name) ? THUMBNAIL_SIZES[name] : undefined;
    const original = this.pathsIn(`${folder}/originals`).find((path) => !path.endsWith('/poster.jpg'));
    const source = this.find(posterPath(folder)) ?? this.find(original ?? '');
    const picture = longest && source && (await shrinkPicture(source, longest));
    if (!picture) return undefined;

    this.files.set(`${folder}/thumbnails/${name}.png`, picture);
    return picture;
  }

  private findUpload(token: string): Upload {
    const upload = this.uploads.get(token);
    if (!upload) throw new StatusRefusal(410, 'This upload has expired. Please start again.');
    return upload;
  }
}

async function shrinkPicture(
  { type, content }: FileResponse,
  longest: number,
): Promise<FileResponse | undefined> {
  if (!type.startsWith('image/')) return undefined;
  const picture = await sharp(Buffer.isBuffer(content) ? content : Buffer.from(content))
    .rotate()
    .resize(longest, longest, { fit: 'inside', withoutEnlargement: true })
    .webp()
    .toBuffer()
    .catch(() => undefined);
  return picture && new FileResponse('image/webp', picture);
}

export const storageOf = areaState(() => new MediaStorage());

const folderOf = (path: string) => path.replace(/\/originals\/[^/]*$/, '');
export const posterPath = (folder: string) => `${folder}/originals/poster.jpg`;

/** Whether the content of a file begins as its type requires. */
function isContentOfType(type: string, content: Buffer): boolean {
  const start = content.subarray(0, 1024).toString('latin1');
  const kind = uploadKind(type);
  if (kind === 'document') return start.includes('%PDF-');
  if (kind === 'office') return /^(PK\x03\x04|\xd0\xcf\x11\xe0)/.test(start);
  if (kind === 'video') return start.slice(4, 8) === 'ftyp' || /^(\x1aE\xdf\xa3|OggS)/.test(start);
  if (/svg/.test(type)) return /<svg[\s>]/.test(start);
  return /^(\x89PNG|\xff\xd8\xff|GIF8|BM|RIFF....WEBP)/s.test(start) || start.slice(4, 8) === 'ftyp';
}

/** Reads a cropped picture from a form. It is encoded in base64, and then once more for the address. */
export function parseCroppedPicture(text = ''): FileResponse {
  const content = Buffer.from(decodeUriSafely(text), 'base64');
  const start = content.subarray(0, 4).toString('latin1');
  const type = start === '\x89PNG' ? 'image/png' : start.startsWith('\xff\xd8\xff') ? 'image/jpeg' : '';
  refuseUnless(!uploadProblem(type, content.length), 'This isn’t a picture');
  return new FileResponse(type, content);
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
