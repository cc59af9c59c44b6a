import type { ClubMedia, MediaKind, ResourceTag } from '@common/wire/media';

/** Stand among the tags of a filter for what an item is good for. */
export const kindTags: readonly { targetId: number; kind: MediaKind; label: string }[] = [
  { targetId: 97, kind: 'BACKGROUND', label: 'Background' },
  { targetId: 98, kind: 'ACTION', label: 'Action' },
  { targetId: 99, kind: 'WALKON', label: 'Walk-On' },
];

/** Items of any of the chosen kinds that show any of the chosen members, teams or events. */
export function passes(item: ClubMedia, filter: readonly ResourceTag[] = []): boolean {
  const kinds = filter.filter(({ targetType }) => targetType === 'Filter');
  const shown = filter.filter(({ targetType }) => targetType !== 'Filter');
  const isOfKind = kinds.some(({ targetId }) => {
    const { kind } = kindTags.find((tag) => tag.targetId === Number(targetId)) ?? {};
    return !!kind && !!item.tags?.includes(kind);
  });
  const shows = shown.some(({ targetType, targetId }) =>
    item.resourceTags?.some(
      (tag) => tag.targetType === targetType && Number(tag.targetId) === Number(targetId),
    ),
  );
  return (!kinds.length || isOfKind) && (!shown.length || shows);
}

/** What is still on its way, or never arrived, has no picture. */
export const isInLibrary = ({ mediaDirectory, thumb }: ClubMedia): boolean => !!(mediaDirectory || thumb);

/** The newest first, in rows; the place before the first one is for adding more. */
export function buildMediaCols(
  media: readonly ClubMedia[],
  filter: readonly ResourceTag[],
  columns: number,
): (ClubMedia | 'add')[][] {
  const sorted = media
    .filter((item) => passes(item, filter))
    .sort((one, other) => other.created - one.created);
  const cells: (ClubMedia | 'add')[] = ['add', ...sorted];
  return Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) =>
    cells.slice(row * columns, (row + 1) * columns),
  );
}
