import type { ClubMedia } from './wire/media';

/** The first line of a caption. The other lines may contain a link that was shared with it. */
export function firstCaptionLine(caption: string | null | undefined): string {
  const [firstLine = ''] = (caption ?? '').trim().split('\n');
  return firstLine.trim();
}

/** The name of a photo or video in lists. */
export function mediaName(media: Partial<ClubMedia>): string {
  return firstCaptionLine(media.caption) || media.originalFileName || '';
}
