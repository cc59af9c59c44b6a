import { isElementVisible } from './is-element-visible';

const PAGE = 'ion-router-outlet > .ion-page';

/** The heading of a page. If pages are nested, as beside a list, it is that of the innermost page that has one. */
export function findPageHeading(page: Element | null): HTMLElement | undefined {
  const inner = [...(page?.querySelectorAll(PAGE) ?? [])].reverse().find(isElementVisible);
  for (let at = inner ?? page; at; at = at.parentElement?.closest(PAGE) ?? null) {
    const own = [...at.querySelectorAll('h1')].find(
      (heading) => heading.closest(PAGE) === at && isElementVisible(heading) && heading.textContent.trim(),
    );
    if (own) return own;
  }
  return undefined;
}
