import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { MenuItem } from '@common/wire/website';

const settingBySubPage = { calendar: 'hasCalendar', news: 'hasNews', squad: 'hasSquad' } as const;

/** Whether a menu entry leads to a public page of a team. */
function leadsToPublicTeamPage({ page = '' }: Partial<MenuItem>, team: ContactLabel | undefined): boolean {
  if (!team || !isLive(team) || !team.sitesData?.public) return false;

  const [, subPage] = /\/(calendar|news|squad)$/.exec(page) ?? [];
  if (!subPage) return true;
  const setting = settingBySubPage[subPage as keyof typeof settingBySubPage];
  return !!team.sitesData[setting];
}

/**
 * Removes menu entries of deleted or hidden teams. If a team was renamed, its entry gets the new name, unless the
 * webmaster has written a different one.
 */
export function updateTeamEntries(items: readonly MenuItem[], labels: readonly ContactLabel[]): MenuItem[] {
  return items.flatMap((item) => {
    const subMenuItems = item.subMenuItems && updateTeamEntries(item.subMenuItems, labels);
    const updatedItem = subMenuItems ? { ...item, subMenuItems } : item;
    const hasSubMenu = !!subMenuItems?.length;
    const teamId = teamIdOf(item);
    if (!teamId) {
      // An entry without a page and without sub-entries would lead nowhere.
      const leadsSomewhere = !!item.page || hasSubMenu;
      return leadsSomewhere ? updatedItem : [];
    }

    const team = labels.find(({ contactLabelId }) => contactLabelId === teamId);
    if (!team || !leadsToPublicTeamPage(item, team)) return hasSubMenu ? updatedItem : [];

    const hasPreviousName = labels.some(
      (label) => !isInCurrentSeason(label) && label.newSeasonId === teamId && label.name === item.anchorText,
    );
    return hasPreviousName ? { ...updatedItem, anchorText: team.name } : updatedItem;
  });
}

/** The id of the team to which a menu entry leads. Undefined for all other entries. */
function teamIdOf({ page, pageData }: MenuItem): number | undefined {
  const [, idInAddress] = /^\/?teams\/team\/(\d+)/.exec(page ?? '') ?? [];
  const teamId = pageData?.contactLabelId ?? Number(idInAddress ?? 0);
  return teamId > 0 ? teamId : undefined;
}
