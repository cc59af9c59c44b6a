import type { TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';

/** Teams with a common heading. The heading is a text, or the name of the child who is in these teams. */
export interface TeamSection {
  label?: string;
  theContact?: Contact;
  teams: ContactLabel[];
}

export function groupIntoSections(entries: readonly TeamListEntry[]): TeamSection[] {
  const sections: TeamSection[] = [];
  for (const entry of entries) {
    if ('label' in entry) {
      sections.push({ label: entry.label, teams: [] });
      continue;
    }

    const { theContact, contactLabel } = entry;
    const lastSection = sections.at(-1);
    const isForSameContact = lastSection?.theContact?.userAccountId === theContact?.userAccountId;
    if (lastSection && isForSameContact) {
      lastSection.teams.push(contactLabel);
    } else {
      sections.push({ theContact, teams: [contactLabel] });
    }
  }
  return sections.filter(({ teams }) => teams.length > 0);
}
