import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';

/** Returns the published articles and match reports that members may read, with the newest first. */
export function publishedNews(pages: readonly SitePage[]): SitePage[] {
  return pages.filter(isPublished).sort((one, other) => creationTime(other) - creationTime(one));
}

function isPublished({ title, deleted = -1, data }: SitePage): boolean {
  if (deleted > 0 || data.isDraft || title === '') return false;
  return data.eventFixtureId
    ? !!data.visible && data.visible !== 'teamOnly'
    : !!data.tags?.some(({ tagTitle }) => tagTitle === 'News');
}

const creationTime = ({ data }: SitePage) => data.createdTimestamp ?? 0;

/** Whether the club has activated match reports, which members write. */
export function usesMatchReports({ sitesData }: ClubRecord): boolean {
  return !!(sitesData?.['sitesContent'] as { teamNews?: boolean } | undefined)?.teamNews;
}
