import type { MenuItem, SiteMenu } from '@common/wire/website';
import type { RenamedTeam } from '../world';

/**
 * The text of a menu in which entries with the name of a team follow it. Other words are the webmaster's own, and stay.
 * What changed is newer than what an open app knows of the menu.
 */
export function renamedInMenu(menu: string, { teamId, before, name }: RenamedTeam): string {
  const lastEditedTimestamp = Date.now();
  return JSON.stringify(
    JSON.parse(menu, (_, value: Partial<MenuItem> | null) => {
      const [, id] = /^\/?teams\/team\/(\d+)/.exec(value?.page ?? '') ?? [];
      if (Number(id) === teamId && value?.anchorText === before) {
        return { ...value, anchorText: name, lastEditedTimestamp };
      }
      const isAbove = value?.subMenuItems?.some((item) => item.lastEditedTimestamp === lastEditedTimestamp);
      return isAbove ? { ...value, lastEditedTimestamp } : value;
    }),
  );
}

/** The text of a menu that leads nowhere. */
export const withoutEntries = (menu: string): string =>
  JSON.stringify({ ...(JSON.parse(menu) as SiteMenu), mainMenu: [] });

/** The text of a menu in which no entry leads to a page that visitors don't find: such an entry isn't drawn. */
export const withoutGone = (menu: string, isGone: (url: string) => boolean): string =>
  JSON.stringify(
    JSON.parse(menu, (_, value: Partial<MenuItem> | null) => {
      const isOfSite = typeof value?.page === 'string' && !value.externalDestination;
      const url = isOfSite && value.page !== '/' && value.page?.replace(/^\//, '');
      return url && isGone(url) ? { ...value, page: '', pageData: null } : value;
    }),
  );
