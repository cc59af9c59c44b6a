import { isElementVisible } from './is-element-visible';

const PAGE = 'ion-router-outlet > .ion-page';

/**
 * Returns a page's heading. On a wide screen, a page can contain another page beside a list. Then the heading of the
 * inner page is returned, if it has one.
 */
export function findPageHeading(page: Element | null): HTMLElement | undefined {
  const pagesInside = [...(page?.querySelectorAll(PAGE) ?? [])];
  const innermostPage = pagesInside.reverse().find(isElementVisible);
  let currentPage = innermostPage ?? page;
  while (currentPage) {
    const heading = findOwnHeading(currentPage);
    if (heading) return heading;

    currentPage = currentPage.parentElement?.closest(PAGE) ?? null;
  }
  return undefined;
}

/** The visible heading of a page, without those of the pages inside it. */
function findOwnHeading(page: Element): HTMLElement | undefined {
  const headings = [...page.querySelectorAll('h1')];
  return headings.find((heading) => {
    const isOfThisPage = heading.closest(PAGE) === page;
    return isOfThisPage && isElementVisible(heading) && !!heading.textContent.trim();
  });
}
