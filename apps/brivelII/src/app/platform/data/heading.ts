import { isElementVisible } from './is-element-visible';

const pages = 'ion-router-outlet > .ion-page';

/** The heading of a page. If pages are nested, as beside a list, it is that of the innermost page that has one. */
export function headingOf(page: Element | null): HTMLElement | undefined {
  const inner = [...(page?.querySelectorAll(pages) ?? [])].reverse().find(isElementVisible);
  for (let at = inner ?? page; at; at = at.parentElement?.closest(pages) ?? null) {
    const own = [...at.querySelectorAll('h1')].find(
      (heading) => heading.closest(pages) === at && isElementVisible(heading) && heading.textContent.trim(),
    );
    if (own) return own;
  }
  return undefined;
}
