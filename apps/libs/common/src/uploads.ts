/** Which files can be uploaded to the media storage, and how large they can be. The app and the server both check this. */
const kinds = {
  image: { types: /^image\/(png|jpe?g|gif|webp|avif|heic|heif|bmp|svg\+xml)$/, megabytes: 50 },
  video: { types: /^video\/(mp4|webm|quicktime|x-matroska|x-m4v|3gpp|ogg)$/, megabytes: 500 },
  document: { types: /^application\/pdf$/, megabytes: 100 },
  /** Word, Excel and CSV files, which can only be uploaded to the club's folders. */
  office: {
    types:
      /^(text\/csv|application\/(msword|vnd\.ms-excel|vnd\.openxmlformats-officedocument\.(wordprocessingml\.document|spreadsheetml\.sheet)))$/,
    megabytes: 100,
  },
} as const;

export type UploadKind = keyof typeof kinds;

/** The kind of a file, such as "video" for "video/webm;codecs=vp9". Undefined if it can't be uploaded. */
export function uploadKind(mimeType: string): UploadKind | undefined {
  const [type = ''] = mimeType.toLowerCase().split(';');
  return (Object.keys(kinds) as UploadKind[]).find((kind) => kinds[kind].types.test(type.trim()));
}

export const maxUploadMegabytes = (kind: UploadKind): number => kinds[kind].megabytes;

export type UploadProblem = 'type' | 'tooLarge' | 'empty';

/** Why a file can't be uploaded, to the media storage or to a folder of the club. Use -1 if the size isn't known yet. */
export function uploadProblem(mimeType: string, size: number, inFolder = false): UploadProblem | undefined {
  const kind = uploadKind(mimeType);
  const isAllowed = !!kind && (kind !== 'office' || inFolder);
  if (!isAllowed) return 'type';
  if (size === 0) return 'empty';

  const maxBytes = maxUploadMegabytes(kind) * 1_000_000;
  return size > maxBytes ? 'tooLarge' : undefined;
}

/** The key of the translated error message. For a file that is too large, the message also names the maximum size. */
export function uploadProblemKey(problem: UploadProblem, mimeType: string): string {
  const kind = uploadKind(mimeType);
  if (problem !== 'tooLarge' || !kind) return `upload.${problem}`;

  const names = { image: 'Image', video: 'Video', document: 'Document', office: 'Document' };
  return `upload.tooLarge${names[kind]}`;
}

/** Files are uploaded in parts of this size. After a lost connection, only one part has to be sent again. */
export const UPLOAD_CHUNK_BYTES = 5_000_000;

/**
 * Makes a file name safe to show, save and send. This removes folders, and characters with a special meaning in file systems
 * or web pages. Letters of any script and emoji stay.
 */
export function cleanFileName(name: string, maxLength = 120): string {
  const [nameWithoutFolders = ''] = name.split(/[/\\]/).slice(-1);
  const cleanName = nameWithoutFolders
    .replace(/[\p{Cc}\p{Bidi_Control}<>:"|?*]+/gu, '')
    .replace(/^[.\s]+|(?<![.\s])[.\s]+$/g, '')
    .trim();
  const [, baseName = cleanName, extension = ''] = /^(.+?)(\.[^.\s]{1,10})?$/su.exec(cleanName) ?? [];
  const shortName = [...baseName].slice(0, maxLength).join('');
  return (shortName || 'file') + extension;
}
