import { sanitiseToNodes } from '@app/platform/data/markup';

/**
 * Links to other pages of the same website begin with "<%= dirRoute %>/" in stored texts. Browsers may escape some of
 * these characters.
 */
const INTERNAL_LINK_START = /^(<|%3C)%=( |%20)dirRoute( |%20)%(>|%3E)\/*/i;

/**
 * Calls `setAddress` for each link to another page of the website, so that it can set the link's real address. Returns
 * the changed HTML.
 */
export function replacePageLinks(
  html: string,
  setAddress: (link: HTMLAnchorElement, page: string) => void,
): string {
  if (!html.includes('dirRoute')) return html;

  const container = document.createElement('div');
  container.append(sanitiseToNodes(html));
  for (const link of container.querySelectorAll('a')) {
    const address = link.getAttribute('href') ?? '';
    if (INTERNAL_LINK_START.test(address)) {
      const page = address.replace(INTERNAL_LINK_START, '');
      setAddress(link, page);
    }
  }
  return container.innerHTML;
}
