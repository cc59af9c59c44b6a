import type { SitePage } from '@common/wire/website';
import { plainAddress } from './site-links';

/**
 * Converts a name into an address: "Mud at Hillside" becomes "/mudAtHillside". Only unaccented letters and digits are
 * kept.
 */
export function camelize(name: string): string {
  const words = name.replace(/(^|\s)\p{L}/gu, (start) => start.toUpperCase());
  const plain = words.replace(/[^A-Za-z0-9]/g, '');
  return plain && `/${plain.charAt(0).toLowerCase()}${plain.slice(1)}`;
}

/** The folder of a page: "teams" for "teams/under11s". */
export function folderOf(url: string): string {
  const end = url.lastIndexOf('/');
  return end > 0 ? url.slice(0, end) : '';
}

/** The address of a page, based on its name. Articles are placed in the news folder. */
export function addressOf(name: string, template: string, folder: string): string {
  const own = camelize(name);
  if (!own) return '';
  const news = template === 'News article' && !folder.includes('news') ? '/news' : '';
  return `${folder}${news}${own}`.replace(/^\//, '');
}

/**
 * Whether another page has the same name or address. A page can always keep its previous ones, because reports may have
 * the same name.
 */
export function isTaken(
  { uuid, url, pageName }: SitePage,
  pages: readonly SitePage[],
  before?: SitePage,
): boolean {
  if (before?.url && before.url === url && before.pageName === pageName) return false;
  // The published home page uses this address.
  if (url === 'index') return true;
  return pages.some((page) => page.uuid !== uuid && (page.url === url || page.pageName === pageName));
}

/** Adds the page's previous address to the list of its former ones. */
export function withFormerUrls(page: SitePage, latest?: SitePage): SitePage {
  const former = latest?.data.formerUrls ?? [];
  const isMoved = latest && latest.url !== page.url;
  const formerUrls = isMoved ? [...former.filter((url) => url !== page.url), latest.url] : former;
  return formerUrls.length ? { ...page, data: { ...page.data, formerUrls } } : page;
}

/** Finds a page by its address, or else by a former address. */
export function pageAt(pages: readonly SitePage[], address: string): SitePage | undefined {
  const asked = plainAddress(address);
  const isThere = (url: string) => plainAddress(url) === asked;
  return pages.find(({ url }) => isThere(url)) ?? pages.find(({ data }) => data.formerUrls?.some(isThere));
}
