import type { PageTemplate, SitePageData } from '@common/wire/website';

/** How each kind of page is drawn where one is chosen. */
export const templateIcons: Partial<Record<PageTemplate, string>> = {
  Information: 'document-text-outline',
  Calendar: 'calendar-outline',
  Contact: 'mail-outline',
  'News article': 'newspaper-outline',
  'News index': 'list-outline',
  home: 'home-outline',
  Competition: 'trophy-outline',
  LiveGames: 'pulse-outline',
  NVPlay: 'stats-chart-outline',
  categories: 'grid-outline',
};

/** The kind of page that was chosen. */
export interface TemplateChoice {
  templateName: PageTemplate;
  /** What it needs to know; absent for those that need nothing. */
  pageData?: SitePageData;
}
