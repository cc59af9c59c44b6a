import type { MenuItem, SiteMenu } from '@common/wire/website';
import type { RenamedTeam } from '../world';

/**
 * Renames a team in the text of a website’s menu. Entries whose name the webmaster has changed stay as they are. The
 * changed entries get a new time, so that open apps notice them.
 */
export function renameTeamInMenu(menu: string, { teamId, previousName, name }: RenamedTeam): string {
  const lastEditedTimestamp = Date.now();
  return JSON.stringify(
    JSON.parse(menu, (_, value: Partial<MenuItem> | null) => {
      const [, id] = /^\/?teams\/team\/(\d+)/.exec(value?.page ?? '') ?? [];
      if (Number(id) === teamId && value?.anchorText === previousName) {
        return { ...value, anchorText: name, lastEditedTimestamp };
      }
      const isAbove = value?.subMenuItems?.some((item) => item.lastEditedTimestamp === lastEditedTimestamp);
      return isAbove ? { ...value, lastEditedTimestamp } : value;
    }),
  );
}

/** Removes all entries from the text of a menu. */
export const removeMenuEntries = (menu: string): string =>
  JSON.stringify({ ...(JSON.parse(menu) as SiteMenu), mainMenu: [] });

/** Removes the links to pages that visitors can’t see from the text of a menu. Entries without a link aren’t drawn. */
export const removeUnavailableLinks = (menu: string, isGone: (url: string) => boolean): string =>
  JSON.stringify(
    JSON.parse(menu, (_, value: Partial<MenuItem> | null) => {
      const isOfSite = typeof value?.page === 'string' && !value.externalDestination;
      const url = isOfSite && value.page !== '/' && value.page?.replace(/^\//, '');
      return url && isGone(url) ? { ...value, page: '', pageData: null } : value;
    }),
  );
