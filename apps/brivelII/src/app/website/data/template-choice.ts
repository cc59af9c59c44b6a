import type { PageTemplate, SitePageData } from '@common/wire/website';

/** The kind of page that was chosen. */
export interface TemplateChoice {
  templateName: PageTemplate;
  /** What it needs to know; absent for those that need nothing. */
  pageData?: SitePageData;
}
