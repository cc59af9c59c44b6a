import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';

/** Teams with a common heading: a text, or the child who is on them. */
export interface TeamSection {
  label?: string;
  theContact?: Contact;
  teams: ContactLabel[];
}

export function groupIntoSections(entries: readonly TeamListEntry[]): TeamSection[] {
  const sections: TeamSection[] = [];
  for (const entry of entries) {
    const last = sections.at(-1);
    if ('label' in entry) {
      sections.push({ label: entry.label, teams: [] });
    } else if (last && last.theContact?.userAccountId === entry.theContact?.userAccountId) {
      last.teams.push(entry.contactLabel);
    } else {
      sections.push({ theContact: entry.theContact, teams: [entry.contactLabel] });
    }
  }
  return sections.filter(({ teams }) => teams.length);
}
