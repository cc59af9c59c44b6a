import type { NewsListItem } from '@app/website/data/web-data.service';
import type { SitePage } from '@common/wire/website';

/** A category of the help centre, with its newest pages first. */
export interface HelpCategory {
  path: string;
  catPage: SitePage;
  newsData: NewsListItem[];
}

/** The addresses of the category pages on Brivel's website, in the order in which they are shown. */
export const helpCategories = [
  'gettingStarted',
  'eventnewspage',
  'finances',
  'managingyourmembers',
  'comms',
  'brivelSites',
  'other',
];
