import type { ClubMedia, MediaKind, ResourceTag } from '@common/wire/media';

/** Filters for the kind of an item. They are handled like the tags for members, teams and events. */
export const mediaKindTags: readonly { targetId: number; kind: MediaKind; label: string }[] = [
  { targetId: 97, kind: 'BACKGROUND', label: 'Background' },
  { targetId: 98, kind: 'ACTION', label: 'Action' },
  { targetId: 99, kind: 'WALKON', label: 'Walk-On' },
];

/**
 * Whether an item matches the filter: it has to be of one of the selected kinds, and show one of the selected members,
 * teams or events.
 */
export function matchesFilter(item: ClubMedia, filter: readonly ResourceTag[] = []): boolean {
  const kinds = filter.filter(({ targetType }) => targetType === 'Filter');
  const shown = filter.filter(({ targetType }) => targetType !== 'Filter');
  const isOfKind = kinds.some(({ targetId }) => {
    const { kind } = mediaKindTags.find((tag) => tag.targetId === Number(targetId)) ?? {};
    return !!kind && !!item.tags?.includes(kind);
  });
  const shows = shown.some(({ targetType, targetId }) =>
    item.resourceTags?.some(
      (tag) => tag.targetType === targetType && Number(tag.targetId) === Number(targetId),
    ),
  );
  return (!kinds.length || isOfKind) && (!shown.length || shows);
}

/** False for items that are still uploading or failed to upload. */
export const isInLibrary = ({ mediaDirectory, thumb }: ClubMedia): boolean => !!(mediaDirectory || thumb);

/** Arranges the items in rows, with the newest first. The first place is the button to add files. */
export function buildMediaCols(
  media: readonly ClubMedia[],
  filter: readonly ResourceTag[],
  columns: number,
): (ClubMedia | 'add')[][] {
  const sorted = media
    .filter((item) => matchesFilter(item, filter))
    .sort((one, other) => other.created - one.created);
  const cells: (ClubMedia | 'add')[] = ['add', ...sorted];
  return Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) =>
    cells.slice(row * columns, (row + 1) * columns),
  );
}
