import type { PageTag } from '@common/wire/website';

/** Consecutive tags of the same type. */
export interface TagGroup {
  type: string;
  tags: PageTag[];
  /** Whether the form explains below these tags that an article appears on the pages of the selected sections. */
  hasExplanation: boolean;
}

export function groupTags(tags: readonly PageTag[]): TagGroup[] {
  // The second tag is always "Article".
  const isArticle = !!tags[1]?.tagsChecked;
  const groups: TagGroup[] = [];
  for (const tag of tags) {
    const lastGroup = groups.at(-1);
    if (lastGroup?.type === tag.type) {
      lastGroup.tags.push(tag);
    } else {
      const hasExplanation = !!lastGroup && tag.type === 'section' && isArticle;
      groups.push({ type: tag.type, tags: [tag], hasExplanation });
    }
  }
  return groups;
}

/**
 * The name of a tag, or a translation key if it is one of the app's own tags. Only use it to show the tag, not to
 * compare tags.
 */
export function tagNameOrKey({ type, tagTitle }: Pick<PageTag, 'type' | 'tagTitle'>): string {
  const isBuiltIn = type === 'label' && BUILT_IN_TAGS.includes(tagTitle);
  return isBuiltIn ? `website.tags.${tagTitle}` : tagTitle;
}

export const BUILT_IN_TAGS = ['News', 'Article', 'Match Report'];
