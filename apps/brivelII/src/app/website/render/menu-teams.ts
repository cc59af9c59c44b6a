import { isCurrent, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { MenuItem } from '@common/wire/website';

/**
 * Leaves out teams that have ended. Words that are the name which a team had in an earlier season follow its new one; all
 * others are the webmaster's own.
 */
export function withTeamsOfToday(items: readonly MenuItem[], labels: readonly ContactLabel[]): MenuItem[] {
  return items.flatMap((item) => {
    const below = item.subMenuItems && withTeamsOfToday(item.subMenuItems, labels);
    const entry = below ? { ...item, subMenuItems: below } : item;
    const id = item.pageData?.contactLabelId ?? 0;
    if (!(id > 0)) return entry;
    const team = labels.find(({ contactLabelId }) => contactLabelId === id);
    if (!team || !isLive(team)) return below?.length ? entry : [];
    const isOldName = labels.some(
      (label) => !isCurrent(label) && label.newSeasonId === id && label.name === item.anchorText,
    );
    return isOldName ? { ...entry, anchorText: team.name } : entry;
  });
}
