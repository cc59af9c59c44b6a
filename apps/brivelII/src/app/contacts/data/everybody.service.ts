import { inject, Service } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { AddressBookService } from './address-book.service';

const MEMBERS_TIMEOUT_MS = 15_000;

/** Provides all members of the club to choose from. */
@Service()
export class EverybodyService {
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);

  /** Returns all members, and waits until they have loaded. An incomplete list would look like the whole club. */
  async loadAllMembers(): Promise<Contact[]> {
    const areAllLoaded = await firstValueFrom(this.addressBook.full2022AddressBookReady);
    if (!areAllLoaded) {
      await this.loader.withLoader(() => this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    }
    const contacts = this.addressBook.getViewAddressBook();
    return contacts.filter((contact) => !isDeletedMember(contact) && !isWaiting(contact));
  }
}
