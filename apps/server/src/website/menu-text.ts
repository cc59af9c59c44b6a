import type { MenuItem, SiteMenu } from '@common/wire/website';
import type { RenamedTeam } from '../world';

/**
 * Renames a team in the text of a website’s menu. Entries whose name the webmaster has changed stay as they are. The
 * changed entries get a new time, so that open apps notice them.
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

/** Changes all entries in the text of a menu. Those of a submenu are changed before the entry that contains them. */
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

/** Removes links from the text of a menu if visitors can’t see their page. Entries without a link aren’t drawn. */
export function removeUnavailableLinks(menu: string, isUnavailable: (url: string) => boolean): string {
  return changeEntries(menu, (entry) => {
    const { page, externalDestination } = entry;
    const leadsToOtherPage = typeof page === 'string' && !externalDestination && page !== '/';
    const url = leadsToOtherPage ? page.replace(/^\//, '') : '';
    const isBroken = url !== '' && isUnavailable(url);
    return isBroken ? { ...entry, page: '', pageData: null } : entry;
  });
}
