import type { ClubMedia } from './wire/media';

/** The first line of a caption. The other lines may contain a link that was shared with it. */
export const firstCaptionLine = (caption: string | null | undefined): string =>
  (caption ?? '').trim().split('\n')[0]?.trim() ?? '';

/** The name of a photo or video in lists. */
export const mediaName = ({ caption, originalFileName }: Partial<ClubMedia>): string =>
  firstCaptionLine(caption) || originalFileName || '';
