import type { SitePage } from '@common/wire/website';
import { withoutLeadingSlash } from './site-links';

/**
 * Converts a name into an address: "Mud at Hillside" becomes "/mudAtHillside". Only unaccented letters and digits are
 * kept.
 */
export function camelize(name: string): string {
  const capitalised = name.replace(/(^|\s)\p{L}/gu, (firstLetter) => firstLetter.toUpperCase());
  const letters = capitalised.replace(/[^A-Za-z0-9]/g, '');
  if (!letters) return '';
  return `/${letters.charAt(0).toLowerCase()}${letters.slice(1)}`;
}

/** The folder of a page: "teams" for "teams/under11s". */
export function parentFolder(url: string): string {
  const lastSlash = url.lastIndexOf('/');
  return lastSlash > 0 ? url.slice(0, lastSlash) : '';
}

/** The address of a page, based on its name. Articles are placed in the news folder. */
export function createPageAddress(name: string, template: string, folder: string): string {
  const addressInFolder = camelize(name);
  if (!addressInFolder) return '';

  const needsNewsFolder = template === 'News article' && !folder.includes('news');
  const newsFolder = needsNewsFolder ? '/news' : '';
  return `${folder}${newsFolder}${addressInFolder}`.replace(/^\//, '');
}

/**
 * Whether another page already has this page's name or address. If the person hasn't changed them, the result is always
 * false, because two reports may have the same name.
 */
export function isNameOrAddressTaken(
  { uuid, url, pageName }: SitePage,
  pages: readonly SitePage[],
  previousVersion?: SitePage,
): boolean {
  const isUnchanged = !!url && previousVersion?.url === url && previousVersion.pageName === pageName;
  if (isUnchanged) return false;
  // The published home page uses this address.
  if (url === 'index') return true;

  const otherPages = pages.filter((page) => page.uuid !== uuid);
  return otherPages.some((page) => page.url === url || page.pageName === pageName);
}

/** If the page's address has changed, adds the old address to the page's list of former addresses. */
export function withFormerUrls(page: SitePage, previousVersion?: SitePage): SitePage {
  let formerUrls = previousVersion?.data.formerUrls ?? [];
  if (previousVersion && previousVersion.url !== page.url) {
    formerUrls = [...formerUrls.filter((url) => url !== page.url), previousVersion.url];
  }
  if (!formerUrls.length) return page;
  return { ...page, data: { ...page.data, formerUrls } };
}

/** Finds a page by its address, or else by a former address. */
export function findPageByAddress(pages: readonly SitePage[], address: string): SitePage | undefined {
  const isSameAddress = (url: string) => withoutLeadingSlash(url) === withoutLeadingSlash(address);
  const currentPage = pages.find(({ url }) => isSameAddress(url));
  return currentPage ?? pages.find(({ data }) => data.formerUrls?.some(isSameAddress));
}
