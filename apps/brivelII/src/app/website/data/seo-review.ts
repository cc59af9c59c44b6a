import type { SitePage } from '@common/wire/website';

export interface SeoReviewRow {
  pageName: string;
  title: string;
  /** A translation key, or an empty text. */
  titleError: string;
  h1: string;
  description: string;
  descriptionError: string;
  pageObj: SitePage;
}

/** Checks the titles and descriptions of all pages for search engines. The home page comes first. */
export function reviewPages(
  pages: readonly SitePage[],
  siteName: string,
  pageTitle: (title: string) => string,
): SeoReviewRow[] {
  const isHome = ({ url }: SitePage) => url === '/';
  const titles = new Set<string>();
  return [...pages.filter(isHome), ...pages.filter((page) => !isHome(page))].map((page) => {
    const title = pageTitle(page.title);
    const isTwice = !isHome(page) && titles.has(title);
    titles.add(title);
    return {
      pageName: page.pageName,
      title,
      titleError: isTwice ? 'website.seo.twice' : '',
      h1: isHome(page) ? siteName : page.title,
      description: page.description,
      // The page for missing addresses needs no description.
      descriptionError: page.template === '404' ? '' : descriptionError(page.description),
      pageObj: page,
    };
  });
}

function descriptionError({ length }: string): string {
  if (!length) return 'website.seo.none';
  if (length < 80) return 'website.seo.veryShort';
  return length < 120 ? 'website.seo.short' : '';
}
