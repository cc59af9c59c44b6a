import type { SitePage } from '@common/wire/website';

/** Returns the published articles and match reports that members may read, with the newest first. */
export function publishedNews(pages: readonly SitePage[]): SitePage[] {
  return pages.filter(isPublished).sort((one, other) => creationTime(other) - creationTime(one));
}

function isPublished({ title, deleted = -1, data }: SitePage): boolean {
  const isDeleted = deleted > 0;
  if (isDeleted || data.isDraft || title === '') return false;

  const isMatchReport = !!data.eventFixtureId;
  if (isMatchReport) return !!data.visible && data.visible !== 'teamOnly';
  return !!data.tags?.some(({ tagTitle }) => tagTitle === 'News');
}

const creationTime = ({ data }: SitePage) => data.createdTimestamp ?? 0;
