import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';

/** Removes repeated teams. A team is only listed twice if two children of the family are in it. Headings are kept. */
export function removeRepeatedTeams(entries: readonly TeamListEntry[]): TeamListEntry[] {
  const seen = new Set<string>();
  return entries.filter((entry) => {
    if ('label' in entry) return true;

    const { contactLabel, theContact } = entry;
    const place = `${contactLabel.contactLabelId} ${theContact?.userAccountId ?? ''}`;
    const isRepeated = seen.has(place);
    seen.add(place).add(`${contactLabel.contactLabelId} `);
    return !isRepeated;
  });
}

/**
 * Returns the entries that fit into the list, and the number of teams that are hidden behind the button "all teams".
 * The number is 0 if there is no such button.
 */
export function limitTeamList(
  entries: readonly TeamListEntry[],
  listLength: number,
): { shown: TeamListEntry[]; more: number } {
  return {
    shown: entries.slice(0, listLength),
    more: entries.length >= listLength ? entries.length - (listLength - 1) : 0,
  };
}
