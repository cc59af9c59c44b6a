import type { ClubMedia } from './wire/media';

/** A caption goes on with what is shared along with it, such as a link. */
export const firstLine = (caption: string | null | undefined): string =>
  (caption ?? '').trim().split('\n')[0]?.trim() ?? '';

/** What an item is called where it is listed. */
export const mediaName = ({ caption, originalFileName }: Partial<ClubMedia>): string =>
  firstLine(caption) || originalFileName || '';
