import type { MenuItem, SiteMenu } from '@common/wire/website';
import type { RenamedTeam } from '../world';

/**
 * Renames a team in the text of a website’s menu. Entries whose name the webmaster has changed stay as they are. The
 * changed entries get a new time, so that open apps notice them.
 */
export function renameTeamInMenu(menu: string, { teamId, previousName, name }: RenamedTeam): string {
  const lastEditedTimestamp = Date.now();
  // `JSON.parse` calls this function for every value in the menu, for the inner ones first.
  const renameEntry = (_: string, value: Partial<MenuItem> | null) => {
    const [, idInAddress] = /^\/?teams\/team\/(\d+)/.exec(value?.page ?? '') ?? [];
    const hasPreviousName = Number(idInAddress) === teamId && value?.anchorText === previousName;
    if (hasPreviousName) return { ...value, anchorText: name, lastEditedTimestamp };

    const hasRenamedEntryBelow = value?.subMenuItems?.some(
      (item) => item.lastEditedTimestamp === lastEditedTimestamp,
    );
    return hasRenamedEntryBelow ? { ...value, lastEditedTimestamp } : value;
  };
  return JSON.stringify(JSON.parse(menu, renameEntry));
}

/** Removes all entries from the text of a menu. */
export function removeMenuEntries(menu: string): string {
  const parsedMenu = JSON.parse(menu) as SiteMenu;
  return JSON.stringify({ ...parsedMenu, mainMenu: [] });
}

/** Removes links from the text of a menu if visitors can’t see their page. Entries without a link aren’t drawn. */
export function removeUnavailableLinks(menu: string, isUnavailable: (url: string) => boolean): string {
  const removeLink = (_: string, value: Partial<MenuItem> | null) => {
    const page = value?.page;
    const leadsToOtherPage = typeof page === 'string' && !value?.externalDestination && page !== '/';
    const url = leadsToOtherPage ? page.replace(/^\//, '') : '';
    return url && isUnavailable(url) ? { ...value, page: '', pageData: null } : value;
  };
  return JSON.stringify(JSON.parse(menu, removeLink));
}
