import type { SitePage } from '@common/wire/website';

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
