import type { ContactLabel } from '@common/wire/contacts';

/** What a label is for, as the club's structure names it. */
export function kindsOf(label: ContactLabel): string[] {
  const kinds = {
    registration: label.displayRegistration,
    management: label.displayManagement,
    addressBook: label.displayAddressBook,
    team: label.displayTeam,
  };
  return Object.entries(kinds).flatMap(([kind, isShown]) => (isShown ? kind : []));
}
