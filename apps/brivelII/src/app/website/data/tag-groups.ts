import type { PageTag } from '@common/wire/website';

/** Consecutive tags of the same type. */
export interface TagGroup {
  type: string;
  tags: PageTag[];
  /** True if an explanation is shown that articles appear on the pages of the selected sections. */
  explains: boolean;
}

export function tagGroups(all: readonly PageTag[]): TagGroup[] {
  const groups: TagGroup[] = [];
  for (const tag of all) {
    const last = groups.at(-1);
    if (last?.type === tag.type) {
      last.tags.push(tag);
    } else {
      const explains = !!last && tag.type === 'section' && !!all[1]?.tagsChecked;
      groups.push({ type: tag.type, tags: [tag], explains });
    }
  }
  return groups;
}

/** The name of a tag, or the translation key for one of the app's own tags. Code has to compare the original titles. */
export const tagName = ({ type, tagTitle }: Pick<PageTag, 'type' | 'tagTitle'>): string =>
  type === 'label' && fixedTags.includes(tagTitle) ? `website.tags.${tagTitle}` : tagTitle;

export const fixedTags = ['News', 'Article', 'Match Report'];
