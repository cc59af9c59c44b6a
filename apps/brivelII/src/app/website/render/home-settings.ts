import type { SitePage, SitePageData } from '@common/wire/website';

/** What the webmaster arranged on a page. Before it was saved once, nobody decided on anything. */
export const arranged = ({ sitesPageId, data }: SitePage): SitePageData => (sitesPageId > 0 ? data : {});
