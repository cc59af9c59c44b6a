import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';

/** Each team once, at its first place, and once for each child who has it. Headings stay. */
export function withoutRepeats(entries: readonly TeamListEntry[]): TeamListEntry[] {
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

/** The entries that have a place, and how many teams the button for all of them stands for; 0 without it. */
export function shownTeams(
  entries: readonly TeamListEntry[],
  listLength: number,
): { shown: TeamListEntry[]; more: number } {
  return {
    shown: entries.slice(0, listLength),
    more: entries.length >= listLength ? entries.length - (listLength - 1) : 0,
  };
}
