import type { Type } from '@angular/core';
import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact, ContactLabel, ContactsFilter } from '@common/wire/contacts';
import type { PickerAction } from './data/member-picker';

// The screens that other areas may open.

/** The choice in the member picker: the id of one member, several members, or "selectedNew" to add somebody new. */
export type PickerResult = number | { contacts: Contact[] } | 'selectedNew';

/** The data that the next page gives back to the picker, so that the person can select other members. */
export interface PickerReturn {
  /** What the person has entered on that page. */
  newConversation: unknown;
  selectedUsers: Contact[];
}

export interface PickerInputs {
  action: PickerAction;
  /** Allows several members. A button ends the selection. */
  allowMultiple?: boolean;
  /** True for support staff, who can choose anybody. */
  isSupport?: boolean;
  /** Offers to add somebody new to the club when a chat is created. */
  isManager?: boolean;
  excludedContacts?: number[];
  /**
   * The ids of members who were already chosen for a chat that now becomes a group. The group may also contain officers,
   * because the person may be in no team.
   */
  chosenIds?: number[];
  /** Shows the members of these sections. An empty list stands for all sections. */
  parentSectionContactLabelIds?: number[];
  /**
   * Loads the page that opens after the selection. Its inputs are `selectedUsers`, `newConversation` and `callBack`.
   * Set `hasPageStack` when you open the picker.
   */
  next?: () => Promise<Type<unknown>>;
}

/** Chooses teams, groups or sections. Open it with `ChooseTeamService`. */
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

/** Chooses members for a chat, a group, an event or a team. */
export const memberPicker: ModalLoader<PickerInputs, PickerResult> = () =>
  import('./pages/select-from-address-book.page').then((m) => m.SelectFromAddressBookPage);

/** Changes the person's settings for lists of people. Returns the new settings. */
export const contactsFilter: ModalLoader<{ filter: ContactsFilter }, ContactsFilter> = () =>
  import('./pages/contacts-filter.page').then((m) => m.ContactsFilterPage);

/** Offers the ways to add somebody to the club or to a team. Open it with `AddContactService`. */
export const addMemberOptions: ModalLoader<
  { contactLabel: ContactLabel | undefined; canAddIndividual: boolean },
  'fromContacts' | 'individual'
> = () => import('./pages/add-member-options.page').then((m) => m.AddMemberOptionsComponent);

/** Invites people by their phone numbers. Returns the new members. */
export const invitePhoneContacts: ModalLoader<{ contactLabel: ContactLabel | undefined }, Contact[]> = () =>
  import('./pages/invite-phone-contacts.page').then((m) => m.InvitePhoneContactsComponent);

export const deviceContacts: ModalLoader<{ contacts: DeviceContact[] }, DeviceContact[]> = () =>
  import('./pages/device-contacts.page').then((m) => m.DeviceContactsComponent);

/** The members of a team or group, as a part of another page. Its inputs are `inline` and `groupId`. */
export const groupMembers = () => import('./pages/contacts.page').then((m) => m.ContactsPage);
