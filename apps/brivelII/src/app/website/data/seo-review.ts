import type { SitePage } from '@common/wire/website';

export interface SeoReviewRow {
  pageName: string;
  title: string;
  /** Keys of the dictionary, or empty. */
  titleError: string;
  h1: string;
  description: string;
  descriptionError: string;
  pageObj: SitePage;
}

/** How search engines see the pages, the first one on top. */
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
      // Nobody searches for what says that a page is missing.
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
