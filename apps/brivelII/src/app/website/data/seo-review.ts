import type { SitePage } from '@common/wire/website';

export interface SeoReviewRow {
  pageName: string;
  title: string;
  /** The translation key of the error, or an empty text. */
  titleError: string;
  h1: string;
  description: string;
  descriptionError: string;
  pageObj: SitePage;
}

/** Checks the titles and descriptions of all pages for search engines. The home page comes first. */
export function reviewPagesForSearch(
  pages: readonly SitePage[],
  siteName: string,
  pageTitle: (title: string) => string,
): SeoReviewRow[] {
  const isHomePage = ({ url }: SitePage) => url === '/';
  const sortedPages = [...pages.filter(isHomePage), ...pages.filter((page) => !isHomePage(page))];
  const previousTitles = new Set<string>();
  return sortedPages.map((page) => {
    const title = pageTitle(page.title);
    const isDuplicate = !isHomePage(page) && previousTitles.has(title);
    previousTitles.add(title);
    // The "not found" page needs no description.
    const needsDescription = page.template !== '404';
    return {
      pageName: page.pageName,
      title,
      titleError: isDuplicate ? 'website.seo.twice' : '',
      h1: isHomePage(page) ? siteName : page.title,
      description: page.description,
      descriptionError: needsDescription ? checkDescription(page.description) : '',
      pageObj: page,
    };
  });
}

/** Returns the translation key of an error if a description is too short for search engines, or an empty text. */
function checkDescription({ length }: string): string {
  if (!length) return 'website.seo.none';
  if (length < 80) return 'website.seo.veryShort';
  if (length < 120) return 'website.seo.short';
  return '';
}
