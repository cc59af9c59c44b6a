import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { AddressBookService } from './address-book.service';

const PATIENCE = 15_000;

/** Provides all members of the club to choose from. */
@Injectable({ providedIn: 'root' })
export class EverybodyService {
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);

  /**
   * Returns all members. On a new device, it waits until they have loaded. If this takes too long, it fails, because a
   * few members would look like the whole club.
   */
  async all(): Promise<Contact[]> {
    const isWhole = await firstValueFrom(this.addressBook.full2022AddressBookReady);
    if (!isWhole) {
      await this.loader.withLoader(() => this.addressBook.whole(), PATIENCE);
    }
    return this.addressBook.getViewAddressBook().filter((one) => !isDeletedMember(one) && !isWaiting(one));
  }
}
