import { inject, Injectable } from '@angular/core';
import { ModalService, sheet } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { addMemberOptions, invitePhoneContacts } from '../contacts.screens';

/** Brings new people into the club. */
@Injectable({ providedIn: 'root' })
export class AddContactService {
  private readonly modals = inject(ModalService);

  /** Offers the ways to do so, for a team or the whole club, and tells of each member who was added. */
  async showOptions(
    contactLabel: ContactLabel | undefined,
    onAdded: (contact: Contact) => void,
  ): Promise<void> {
    const way = await this.modals.open(addMemberOptions, { contactLabel }, sheet);
    if (way !== 'fromContacts') return;
    for (const contact of (await this.modals.open(invitePhoneContacts, { contactLabel })) ?? []) {
      onAdded(contact);
    }
  }
}
