import type { Contact, ContactsFilter } from '@common/wire/contacts';

/** The settings for lists of people, until the person changes them. */
export const defaultContactsFilter: ContactsFilter = {
  filterAge: 'All',
  sortBy: 'Name',
  showGuardians: true,
  showInvited: true,
  defaultSort: 'firstLast',
};

/** The ids of the people whom the signed-in person has blocked. */
export const blockedUserIds = ({ brivelSettings }: Pick<Contact, 'brivelSettings'>): number[] =>
  brivelSettings?.contactsFilter?.blockedUserAccountIds ?? [];
