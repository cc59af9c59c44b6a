import type { ContactsFilter } from '@common/wire/contacts';

/** The settings for lists of people, until the person changes them. */
export const defaultContactsFilter: ContactsFilter = {
  filterAge: 'All',
  sortBy: 'Name',
  showGuardians: true,
  showInvited: true,
  defaultSort: 'firstLast',
};
