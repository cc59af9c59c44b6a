import { inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { hasRefusedToBeNamed, isDeletedMember } from '@common/members';

/** Checks whether members can be named on the website. */
@Service()
export class SiteMembersService {
  private readonly addressBook = inject(AddressBookService);

  private readonly loadedContacts = toSignal(this.addressBook.viewAddressBook);
  private readonly isAddressBookLoaded = toSignal(this.addressBook.full2022AddressBookReady);

  /** The translation key of the reason why the website can't name this member, or an empty text. */
  exclusionReason(userAccountId: number): string {
    // Templates call this method. Reading the signal updates them when the members change.
    this.loadedContacts();
    const contact = this.addressBook.getContactSync(userAccountId);
    const hasLeftClub = contact ? isDeletedMember(contact) : this.isAddressBookLoaded();
    if (hasLeftClub) return 'website.leftOut.gone';

    const hasRefused = contact && hasRefusedToBeNamed(contact);
    return hasRefused ? 'website.leftOut.refused' : '';
  }
}
