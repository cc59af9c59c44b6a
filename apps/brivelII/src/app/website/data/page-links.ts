import { markupNodes } from '@app/platform/data/markup';

/** How the editor stores a link to another page of the same site; browsers escape some of it. */
const storedRoute = /^(<|%3C)%=( |%20)dirRoute( |%20)%(>|%3E)\/*/i;

/** A written text after `lead` has said of each link to another page of its site where that goes. */
export function linkPages(text: string, lead: (link: HTMLAnchorElement, page: string) => void): string {
  if (!text.includes('dirRoute')) return text;
  const box = document.createElement('div');
  box.append(markupNodes(text));
  for (const link of box.querySelectorAll('a')) {
    const address = link.getAttribute('href') ?? '';
    if (storedRoute.test(address)) {
      lead(link, address.replace(storedRoute, ''));
    }
  }
  return box.innerHTML;
}
