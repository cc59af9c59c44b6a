import type { ContactsFilter } from '@common/wire/contacts';

/** How lists of people look until somebody chooses otherwise. */
export const defaultContactsFilter: ContactsFilter = {
  filterAge: 'All',
  sortBy: 'Name',
  showGuardians: true,
  showInvited: true,
  defaultSort: 'firstLast',
};
