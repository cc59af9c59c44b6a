import type { PageTemplate, SitePageData } from '@common/wire/website';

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

/** The selected template for a new page. */
export interface TemplateChoice {
  templateName: PageTemplate;
  /** The template's settings, if it has any. */
  pageData?: SitePageData;
}
