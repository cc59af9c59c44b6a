import { inject, Injectable } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { AddressBookService } from './address-book.service';

const PATIENCE = 15_000;

/** For who chooses one of the club's members. */
@Injectable({ providedIn: 'root' })
export class EverybodyService {
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);

  /** Waits on a new device, where members come bit by bit, and fails when they don't: a few would look like all. */
  async all(): Promise<Contact[]> {
    const isWhole = await firstValueFrom(this.addressBook.full2022AddressBookReady);
    if (!isWhole) {
      await this.loader.withLoader(() => this.addressBook.whole(), PATIENCE);
    }
    return this.addressBook.getViewAddressBook().filter((one) => !isDeletedMember(one) && !isWaiting(one));
  }
}
