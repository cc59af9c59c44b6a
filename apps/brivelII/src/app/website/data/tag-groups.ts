import type { PageTag } from '@common/wire/website';

/** Tags of one kind that stand together. */
export interface TagGroup {
  type: string;
  tags: PageTag[];
  /** Articles stand on the pages of the sections that are ticked, which is worth a word. */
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

/** What the app itself calls an article has a name in each language, as keys of the dictionary. Code compares the titles. */
export const tagName = ({ type, tagTitle }: Pick<PageTag, 'type' | 'tagTitle'>): string =>
  type === 'label' && fixedTags.includes(tagTitle) ? `website.tags.${tagTitle}` : tagTitle;

export const fixedTags = ['News', 'Article', 'Match Report'];
