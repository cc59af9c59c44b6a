/** What may be sent to the media storage, and how large it may be. Both the app and the server ask here. */
const kinds = {
  image: { types: /^image\/(png|jpe?g|gif|webp|avif|heic|heif|bmp|svg\+xml)$/, megabytes: 50 },
  video: { types: /^video\/(mp4|webm|quicktime|x-matroska|x-m4v|3gpp|ogg)$/, megabytes: 500 },
  document: { types: /^application\/pdf$/, megabytes: 100 },
  /** Word and Excel, which only the club's folders take. */
  office: {
    types:
      /^application\/(msword|vnd\.ms-excel|vnd\.openxmlformats-officedocument\.(wordprocessingml\.document|spreadsheetml\.sheet))$/,
    megabytes: 100,
  },
} as const;

export type UploadKind = keyof typeof kinds;

/** "video/webm;codecs=vp9" is a video; undefined for what isn't taken. */
export function uploadKind(mimeType: string): UploadKind | undefined {
  const [type = ''] = mimeType.toLowerCase().split(';');
  return (Object.keys(kinds) as UploadKind[]).find((kind) => kinds[kind].types.test(type.trim()));
}

/** In megabytes. */
export const maxUploadMegabytes = (kind: UploadKind): number => kinds[kind].megabytes;

export type UploadProblem = 'type' | 'tooLarge' | 'empty';

/** Why a file isn't taken, there or in a folder of the club. A size of -1 isn't known yet. */
export function uploadProblem(mimeType: string, size: number, inFolder = false): UploadProblem | undefined {
  const kind = uploadKind(mimeType);
  if (!kind || (kind === 'office' && !inFolder)) return 'type';
  if (size === 0) return 'empty';
  return size > maxUploadMegabytes(kind) * 1_000_000 ? 'tooLarge' : undefined;
}

/** The key of the words that say so, and up to which size such files are taken. */
export function uploadProblemKey(fault: UploadProblem, mimeType: string): string {
  const names = { image: 'Image', video: 'Video', document: 'Document', office: 'Document' };
  const kind = uploadKind(mimeType);
  return `upload.${fault}${fault === 'tooLarge' && kind ? names[kind] : ''}`;
}

/** Files travel in parts of so many bytes, so that a broken connection costs one of them. */
export const UPLOAD_CHUNK_BYTES = 5_000_000;

/**
 * A file's name as it may be shown, saved and sent: without folders and without characters that a system or a page
 * reads as more than text. Letters of any script and emoji stay.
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
