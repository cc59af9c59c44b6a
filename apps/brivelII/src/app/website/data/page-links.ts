import { sanitiseToNodes } from '@app/platform/data/markup';

/** How the editor stores links to other pages of the same website. Browsers escape some of the characters. */
const storedRoute = /^(<|%3C)%=( |%20)dirRoute( |%20)%(>|%3E)\/*/i;

/** Calls `lead` for each link to another page of the website, which sets its address. Returns the changed HTML. */
export function linkPages(text: string, lead: (link: HTMLAnchorElement, page: string) => void): string {
  if (!text.includes('dirRoute')) return text;
  const box = document.createElement('div');
  box.append(sanitiseToNodes(text));
  for (const link of box.querySelectorAll('a')) {
    const address = link.getAttribute('href') ?? '';
    if (storedRoute.test(address)) {
      lead(link, address.replace(storedRoute, ''));
    }
  }
  return box.innerHTML;
}
