import type { Type } from '@angular/core';
import type { Modal } from '@app/shared/modal.service';
import type { Contact, ContactsFilter } from '@common/wire/contacts';
import type { PickerAction } from './data/member-picker';

// What other areas may open here.

/** One member's id, several members, or the wish to add somebody new. */
export type Picked = number | { contacts: Contact[] } | 'selectedNew';

export interface PickerInputs {
  action: PickerAction;
  /** Several may be picked, and a button finishes. */
  allowMultiple?: boolean;
  /** Support staff pick from everybody. */
  isSupport?: boolean;
  /** Offers to add somebody new to the club for a chat. */
  isManager?: boolean;
  excludedContacts?: number[];
  /** Offers the members of these sections, and finds the others; none stands for all. */
  parentSectionContactLabelIds?: number[];
  /**
   * The page that follows on the same stack, in place of closing: it gets `selectedUsers`. Open the picker with the
   * look `stack` then; it resolves with what that page closes with.
   */
  next?: () => Promise<Type<unknown>>;
}

/** Picks members, for a chat, a group, an event or a team. */
export const memberPicker: Modal<PickerInputs, Picked> = () =>
  import('./pages/select-from-address-book.page').then((m) => m.SelectFromAddressBookPage);

/** The teams of one member and their children, of the given members, or of all who are on none yet. */
export const allocateUser: Modal<{ userAccountId?: number; users?: Contact[] }, void> = () =>
  import('./pages/allocate-user.page').then((m) => m.AllocateUserComponent);

/** How the person likes lists of people. Closes with the changed wishes. */
export const contactsFilter: Modal<{ filter: ContactsFilter }, ContactsFilter> = () =>
  import('./pages/contacts-filter.page').then((m) => m.ContactsFilterPage);
