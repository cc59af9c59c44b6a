import type { ClubMedia, MediaKind, ResourceTag } from '@common/wire/media';

/** The kinds of media to filter by. The filter handles them like tags for members, teams and events. */
export const mediaKindTags: readonly { targetId: number; kind: MediaKind; label: string }[] = [
  { targetId: 97, kind: 'BACKGROUND', label: 'Background' },
  { targetId: 98, kind: 'ACTION', label: 'Action' },
  { targetId: 99, kind: 'WALKON', label: 'Walk-On' },
];

/**
 * Whether an item matches the filter: it has to be of one of the selected kinds, and show one of the selected members,
 * teams or events.
 */
export function matchesFilter(item: ClubMedia, filterTags: readonly ResourceTag[] = []): boolean {
  const kindTags = filterTags.filter(({ targetType }) => targetType === 'Filter');
  const otherTags = filterTags.filter(({ targetType }) => targetType !== 'Filter');
  const matchesKind = !kindTags.length || kindTags.some((tag) => isOfKind(item, tag));
  const matchesTag = !otherTags.length || otherTags.some((tag) => hasTag(item, tag));
  return matchesKind && matchesTag;
}

function isOfKind(item: ClubMedia, kindTag: ResourceTag): boolean {
  const kind = mediaKindTags.find(({ targetId }) => targetId === Number(kindTag.targetId))?.kind;
  return !!kind && !!item.tags?.includes(kind);
}

const hasTag = (item: ClubMedia, { targetType, targetId }: ResourceTag): boolean =>
  !!item.resourceTags?.some(
    (tag) => tag.targetType === targetType && Number(tag.targetId) === Number(targetId),
  );

/** False for items that are still uploading or failed to upload. */
export const isInLibrary = ({ mediaDirectory, thumb }: ClubMedia): boolean => !!(mediaDirectory || thumb);

/** Arranges the items in rows, with the newest first. The first place is the button to add files. */
export function buildMediaCols(
  items: readonly ClubMedia[],
  filterTags: readonly ResourceTag[],
  columnCount: number,
): (ClubMedia | 'add')[][] {
  const shownItems = items.filter((item) => matchesFilter(item, filterTags));
  const newestFirst = shownItems.sort((first, second) => second.created - first.created);
  const cells: (ClubMedia | 'add')[] = ['add', ...newestFirst];
  const rowCount = Math.ceil(cells.length / columnCount);
  return Array.from({ length: rowCount }, (_cell, row) =>
    cells.slice(row * columnCount, (row + 1) * columnCount),
  );
}
