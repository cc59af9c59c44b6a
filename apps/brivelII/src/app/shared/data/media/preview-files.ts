import type { ClubMedia } from '@common/wire/media';

/** Safari can't play transparent videos in the format WebM. */
export function bestVideoExtension({ bgRemoved }: ClubMedia, isSafari: boolean): 'webm' | 'mp4' {
  return bgRemoved && !isSafari ? 'webm' : 'mp4';
}

/** Returns the item with the best file for this browser at the start of its list. */
export function sortPreviewFiles(item: ClubMedia, isSafari: boolean): ClubMedia {
  const bestExtension = bestVideoExtension(item, isSafari);
  const files = item.previewFileLocations ?? [];
  const previewFileLocations = [
    ...files.filter(({ ext }) => ext === bestExtension),
    ...files.filter(({ ext }) => ext !== bestExtension),
  ];
  return { ...item, previewFileLocations };
}
