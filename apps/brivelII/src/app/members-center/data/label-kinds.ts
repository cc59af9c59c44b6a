import type { ContactLabel } from '@common/wire/contacts';

/** The purposes of a team, group or section, as the page for the club's structure names them. */
export function labelPurposes(label: ContactLabel): string[] {
  const purposes = {
    registration: label.displayRegistration,
    management: label.displayManagement,
    addressBook: label.displayAddressBook,
    team: label.displayTeam,
  };
  return Object.entries(purposes).flatMap(([purpose, hasPurpose]) => (hasPurpose ? purpose : []));
}
