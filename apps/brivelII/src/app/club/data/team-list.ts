import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';

/** Each team once, at its first place. Headings stay. */
export function withoutRepeats(entries: readonly TeamListEntry[]): TeamListEntry[] {
  const seen = new Set<number>();
  return entries.filter(
    (entry) => 'label' in entry || seen.size !== seen.add(entry.contactLabel.contactLabelId).size,
  );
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
