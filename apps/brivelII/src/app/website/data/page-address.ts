import type { SitePage } from '@common/wire/website';
import { plainAddress } from './site-links';

/** "/mudAtHillside" of "Mud at Hillside": only plain letters and digits stand in an address. */
export function camelize(name: string): string {
  const words = name.replace(/(^|\s)\p{L}/gu, (start) => start.toUpperCase());
  const plain = words.replace(/[^A-Za-z0-9]/g, '');
  return plain && `/${plain.charAt(0).toLowerCase()}${plain.slice(1)}`;
}

/** The folder that a page lies in: "teams" of "teams/under11s". */
export function folderOf(url: string): string {
  const end = url.lastIndexOf('/');
  return end > 0 ? url.slice(0, end) : '';
}

/** The address of a page by its name. Articles lie among the news. */
export function addressOf(name: string, template: string, folder: string): string {
  const own = camelize(name);
  if (!own) return '';
  const news = template === 'News article' && !folder.includes('news') ? '/news' : '';
  return `${folder}${news}${own}`.replace(/^\//, '');
}

/** Each page needs a name and an address of its own. What it came with stays valid: reports get equal names. */
export function isTaken(
  { uuid, url, pageName }: SitePage,
  pages: readonly SitePage[],
  before?: SitePage,
): boolean {
  if (before?.url && before.url === url && before.pageName === pageName) return false;
  // The published site keeps its first page there.
  if (url === 'index') return true;
  return pages.some((page) => page.uuid !== uuid && (page.url === url || page.pageName === pageName));
}

/** The page with the addresses that it had before, by what the server has of it. */
export function withFormerUrls(page: SitePage, latest?: SitePage): SitePage {
  const former = latest?.data.formerUrls ?? [];
  const isMoved = latest && latest.url !== page.url;
  const formerUrls = isMoved ? [...former.filter((url) => url !== page.url), latest.url] : former;
  return formerUrls.length ? { ...page, data: { ...page.data, formerUrls } } : page;
}

/** The page at an address, or else the one that lay there before. */
export function pageAt(pages: readonly SitePage[], address: string): SitePage | undefined {
  const asked = plainAddress(address);
  const isThere = (url: string) => plainAddress(url) === asked;
  return pages.find(({ url }) => isThere(url)) ?? pages.find(({ data }) => data.formerUrls?.some(isThere));
}
