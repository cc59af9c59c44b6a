import type { MenuItem, SiteMenu } from '@common/wire/website';
import type { RenamedTeam } from '../world';

/**
 * Renames a team in the text of a website’s menu. If a webmaster has given the menu entry another name, it stays.
 * Changed entries get a new time, so that open apps load them.
 */
export function renameTeamInMenu(menu: string, { teamId, previousName, name }: RenamedTeam): string {
  const lastEditedTimestamp = Date.now();
  return changeEntries(menu, (entry) => {
    const [, idInAddress] = /^\/?teams\/team\/(\d+)/.exec(entry.page ?? '') ?? [];
    const isOfTeam = Number(idInAddress) === teamId && entry.anchorText === previousName;
    if (isOfTeam) return { ...entry, anchorText: name, lastEditedTimestamp };

    const isSubmenuChanged = entry.subMenuItems?.some(
      (item) => item.lastEditedTimestamp === lastEditedTimestamp,
    );
    return isSubmenuChanged ? { ...entry, lastEditedTimestamp } : entry;
  });
}

type MenuEntry = Partial<MenuItem>;

/** Changes all entries in the text of a menu, also those in submenus. */
function changeEntries(menu: string, changeEntry: (entry: MenuEntry) => MenuEntry): string {
  const changeValue = (_key: string, value: unknown) => {
    const isRecord = !!value && typeof value === 'object' && !Array.isArray(value);
    return isRecord ? changeEntry(value) : value;
  };
  return JSON.stringify(JSON.parse(menu, changeValue));
}

/** Removes all entries from the text of a menu. */
export function removeMenuEntries(menu: string): string {
  const parsedMenu = JSON.parse(menu) as SiteMenu;
  return JSON.stringify({ ...parsedMenu, mainMenu: [] });
}

/** Removes links from the text of a menu if visitors can’t see the page. An entry without a link isn’t drawn. */
export function removeUnavailableLinks(menu: string, isUnavailable: (url: string) => boolean): string {
  return changeEntries(menu, (entry) => {
    const { page, externalDestination } = entry;
    const leadsToOtherPage = typeof page === 'string' && !externalDestination && page !== '/';
    const url = leadsToOtherPage ? page.replace(/^\//, '') : '';
    const isBroken = url !== '' && isUnavailable(url);
    return isBroken ? { ...entry, page: '', pageData: null } : entry;
  });
}
