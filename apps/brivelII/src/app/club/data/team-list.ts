import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';

/** Removes repeated teams. A team is only listed twice if two children of the family are in it. Headings are kept. */
export function removeRepeatedTeams(entries: readonly TeamListEntry[]): TeamListEntry[] {
  return entries.filter((entry, index) => {
    const previousEntries = entries.slice(0, index);
    return !previousEntries.some((previousEntry) => isRepetition(entry, previousEntry));
  });
}

function isRepetition(entry: TeamListEntry, previousEntry: TeamListEntry): boolean {
  if ('label' in entry || 'label' in previousEntry) return false;

  const isSameTeam = entry.contactLabel.contactLabelId === previousEntry.contactLabel.contactLabelId;
  const childId = entry.theContact?.userAccountId;
  const isOtherChild = !!childId && childId !== previousEntry.theContact?.userAccountId;
  return isSameTeam && !isOtherChild;
}

/**
 * Returns the entries that fit into the list, and the number on the button "all teams". The number is 0 if all entries
 * fit and there is no such button.
 */
export function limitTeamList(
  entries: readonly TeamListEntry[],
  maxEntries: number,
): { visibleEntries: TeamListEntry[]; buttonCount: number } {
  const visibleEntries = entries.slice(0, maxEntries);
  const isFull = visibleEntries.length === maxEntries;
  const hiddenCount = entries.length - visibleEntries.length;
  // The button covers the last visible entry, so this one counts as hidden, too.
  const countWithLastVisibleEntry = hiddenCount + 1;
  return { visibleEntries, buttonCount: isFull ? countWithLastVisibleEntry : 0 };
}
