/** Which files can be uploaded to the media storage, and how large they can be. The app and the server both check this. */
const kinds = {
  image: { types: /^image\/(png|jpe?g|gif|webp|avif|heic|heif|bmp|svg\+xml)$/, megabytes: 50 },
  video: { types: /^video\/(mp4|webm|quicktime|x-matroska|x-m4v|3gpp|ogg)$/, megabytes: 500 },
  document: { types: /^application\/pdf$/, megabytes: 100 },
  /** Word and Excel files, which can only be uploaded to the club's folders. */
  office: {
    types:
      /^application\/(msword|vnd\.ms-excel|vnd\.openxmlformats-officedocument\.(wordprocessingml\.document|spreadsheetml\.sheet))$/,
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
  if (!kind || (kind === 'office' && !inFolder)) return 'type';
  if (size === 0) return 'empty';
  return size > maxUploadMegabytes(kind) * 1_000_000 ? 'tooLarge' : undefined;
}

/** The key of the translated error message. For a file that is too large, the message also names the maximum size. */
export function uploadProblemKey(fault: UploadProblem, mimeType: string): string {
  const names = { image: 'Image', video: 'Video', document: 'Document', office: 'Document' };
  const kind = uploadKind(mimeType);
  return `upload.${fault}${fault === 'tooLarge' && kind ? names[kind] : ''}`;
}

/** Files are uploaded in parts of this size. After a lost connection, only one part has to be sent again. */
export const UPLOAD_CHUNK_BYTES = 5_000_000;

/**
 * Makes a file name safe to show, save and send. This removes folders, and characters with a special meaning in file systems
 * or web pages. Letters of any script and emoji stay.
 */
export function cleanFileName(name: string, longest = 120): string {
  const [last = ''] = name.split(/[/\\]/).slice(-1);
  const clean = last
    .replace(/[\p{Cc}\p{Bidi_Control}<>:"|?*]+/gu, '')
    .replace(/^[.\s]+|(?<![.\s])[.\s]+$/g, '')
    .trim();
  const [, base = clean, extension = ''] = /^(.+?)(\.[^.\s]{1,10})?$/su.exec(clean) ?? [];
  return ([...base].slice(0, longest).join('') || 'file') + extension;
}
