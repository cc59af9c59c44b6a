import type { AdminSource } from '@app/area-slots';
import type { MemberSelections } from '@app/shared/data/selection-changes';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';

// The pages of this area that other areas can open.

/** Puts members on teams: a member with their children, the given `users`, or everybody who isn't on a team yet. */
export const allocateUser: ModalLoader<
  { userAccountId?: number; users?: Contact[]; adminView?: boolean },
  void
> = () => import('./pages/allocate-user.page').then((m) => m.AllocateUserComponent);

/**
 * Shows a member, and everything that the reader can do for them. Beside a table of members, it is part of a stack of
 * pages.
 */
export const contactDetail: ModalLoader<
  {
    contactId?: number;
    contact?: Contact;
    adminView?: boolean;
    adminSource?: AdminSource;
    showRegForm?: boolean;
    invoices?: Invoice[];
    selection?: MemberSelections;
  },
  void
> = () => import('./pages/contact-detail.page').then((m) => m.ContactDetailPage);

/**
 * Shows somebody who has asked to join the club, so that an administrator can decide about it. Returns the member when it
 * closes.
 */
export const memberProfile: ModalLoader<
  { contact: Contact; inModal?: boolean; isMC?: boolean; updateContact?: (contact: Contact) => unknown },
  Contact
> = () => import('./pages/member-profile.page').then((m) => m.MemberProfileComponent);

/** Edits the profile of a member. */
export const editContact: ModalLoader<{ contactId: number }, void> = () =>
  import('./pages/edit-contact.page').then((m) => m.EditContactComponent);
