import type { MemberSelections } from '@app/shared/data/selection-changes';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { AdminSource } from './data/member-view.service';

// What other areas may open here.

/** The teams of one member and their children, of the given members, or of all who are on none yet. */
export const allocateUser: ModalLoader<
  { userAccountId?: number; users?: Contact[]; adminView?: boolean },
  void
> = () => import('./pages/allocate-user.page').then((m) => m.AllocateUserComponent);

/** A member: who they are, and what the reader may do about them. Beside a table of members it stands on a stack. */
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

/** Somebody who asked to join the club, with all that an administrator needs to decide. Closes with the member. */
export const memberProfile: ModalLoader<
  { contact: Contact; inModal?: boolean; isMC?: boolean; updateContact?: (contact: Contact) => unknown },
  Contact
> = () => import('./pages/member-profile.page').then((m) => m.MemberProfileComponent);

/** The profile of a member, to be changed. */
export const editContact: ModalLoader<{ contactId: number }, void> = () =>
  import('./pages/edit-contact.page').then((m) => m.EditContactComponent);
