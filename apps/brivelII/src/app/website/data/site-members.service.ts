import { inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { hasRefusedToBeNamed, isDeletedMember } from '@common/members';

/** Checks whether members can be named on the website. */
@Injectable({ providedIn: 'root' })
export class SiteMembersService {
  private readonly addressBook = inject(AddressBookService);

  private readonly known = toSignal(this.addressBook.viewAddressBook);
  private readonly isComplete = toSignal(this.addressBook.full2022AddressBookReady);

  /** The translation key of the reason why visitors can't see a chosen member, or an empty text. */
  whyLeftOut(userAccountId: number): string {
    this.known();
    const contact = this.addressBook.getContactSync(userAccountId);
    const isGone = contact ? isDeletedMember(contact) : this.isComplete();
    if (isGone) return 'website.leftOut.gone';
    return contact && hasRefusedToBeNamed(contact) ? 'website.leftOut.refused' : '';
  }
}
