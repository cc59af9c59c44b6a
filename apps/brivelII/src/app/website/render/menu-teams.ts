import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { MenuItem } from '@common/wire/website';

const settingBySubPage = { calendar: 'hasCalendar', news: 'hasNews', squad: 'hasSquad' } as const;

/** Whether a menu entry leads to a public page of a team. */
function leadsToPublicTeamPage({ page = '' }: Partial<MenuItem>, team: ContactLabel | undefined): boolean {
  if (!team || !isLive(team) || !team.sitesData?.public) return false;
  const [, part] = /\/(calendar|news|squad)$/.exec(page) ?? [];
  return !part || !!team.sitesData[settingBySubPage[part as keyof typeof settingBySubPage]];
}

/**
 * Removes menu entries of deleted or hidden teams. Entries that have a team's previous name get its new one, but names
 * that the webmaster has written stay.
 */
export function updateTeamEntries(items: readonly MenuItem[], labels: readonly ContactLabel[]): MenuItem[] {
  return items.flatMap((item) => {
    const below = item.subMenuItems && updateTeamEntries(item.subMenuItems, labels);
    const entry = below ? { ...item, subMenuItems: below } : item;
    const [, named] = /^\/?teams\/team\/(\d+)/.exec(item.page ?? '') ?? [];
    const id = item.pageData?.contactLabelId ?? Number(named ?? 0);
    // An entry without a page and without sub-entries would lead nowhere.
    if (!(id > 0)) return item.page || below?.length ? entry : [];

    const team = labels.find(({ contactLabelId }) => contactLabelId === id);
    if (!team || !leadsToPublicTeamPage(item, team)) return below?.length ? entry : [];

    const isOldName = labels.some(
      (label) => !isInCurrentSeason(label) && label.newSeasonId === id && label.name === item.anchorText,
    );
    return isOldName ? { ...entry, anchorText: team.name } : entry;
  });
}
