import type { Type } from '@angular/core';
import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel, ContactsFilter } from '@common/wire/contacts';
import type { PickerAction } from './data/member-picker';

// What other areas may open here.

/** One member's id, several members, or the wish to add somebody new. */
export type Picked = number | { contacts: Contact[] } | 'selectedNew';

/** What the page after the picker hands back when the person returns to change who was picked. */
export interface PickerHandBack {
  /** What was entered there. */
  newConversation: unknown;
  selectedUsers: Contact[];
}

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
   * The page that follows on the same stack, in place of closing. Its inputs are `selectedUsers`, `newConversation`
   * (undefined the first time) and `callBack`, which takes a `PickerHandBack`. Open the picker with the look `stack`
   * then; it resolves with what that page closes with.
   */
  next?: () => Promise<Type<unknown>>;
}

/** Picks teams, groups or sections. Open it with `ChooseTeamService`. */
export const chooseTeams: ModalLoader<
  {
    myTeams: ContactLabel[];
    selectMultiple: boolean;
    allSections: boolean;
    selectedTeams: number[];
    allowNone: boolean;
    hasOldDeletedGroups: boolean;
    title: string;
  },
  ContactLabel[]
> = () => import('./pages/choose-teams.page').then((m) => m.ChooseTeamsComponent);

/** Picks members, for a chat, a group, an event or a team. */
export const memberPicker: ModalLoader<PickerInputs, Picked> = () =>
  import('./pages/select-from-address-book.page').then((m) => m.SelectFromAddressBookPage);

/** How the person likes lists of people. Closes with the changed wishes. */
export const contactsFilter: ModalLoader<{ filter: ContactsFilter }, ContactsFilter> = () =>
  import('./pages/contacts-filter.page').then((m) => m.ContactsFilterPage);

/** The ways to bring somebody into the club, or onto a team. Open it with `AddContactService`. */
export const addMemberOptions: ModalLoader<
  { contactLabel: ContactLabel | undefined },
  'fromContacts' | 'individual'
> = () => import('./pages/add-member-options.page').then((m) => m.AddMemberOptionsComponent);

/** Invites people by their phone numbers. Closes with the new members. */
export const invitePhoneContacts: ModalLoader<{ contactLabel: ContactLabel | undefined }, Contact[]> = () =>
  import('./pages/invite-phone-contacts.page').then((m) => m.InvitePhoneContactsComponent);

/** Chooses among the contacts of the device. */
export const deviceContacts: ModalLoader<{ contacts: DeviceContact[] }, DeviceContact[]> = () =>
  import('./pages/device-contacts.page').then((m) => m.DeviceContactsComponent);

/** The members of a label for a page around them. Takes `inline` and `groupId`. */
export const groupMembers = () => import('./pages/contacts.page').then((m) => m.ContactsPage);
