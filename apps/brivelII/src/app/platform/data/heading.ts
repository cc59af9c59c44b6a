import { isElementVisible } from './is-element-visible';

const PAGE = 'ion-router-outlet > .ion-page';

/**
 * The heading of a page. On a wide screen, a page may contain another one, for example beside a list. Then it is the
 * heading of the inner page, if that has one.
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
