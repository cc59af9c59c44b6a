import type { NewsListItem } from '@app/website/data/web-data.service';
import type { SitePage } from '@common/wire/website';

/** A subject of the help centre with its help pages, the newest first. */
export interface HelpCategory {
  path: string;
  catPage: SitePage;
  newsData: NewsListItem[];
}

/** Their addresses on the product's website, as they are shown. */
export const helpCategories = [
  'gettingStarted',
  'eventnewspage',
  'finances',
  'managingyourmembers',
  'comms',
  'brivelSites',
  'other',
];
