import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { firstKnown } from '@common/first-known';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { filter, firstValueFrom } from 'rxjs';

/** On a new device the members come bit by bit. */
const LOADS = 15_000;

/** Whom a page of the website can name. */
@Injectable({ providedIn: 'root' })
export class SiteMembersService {
  private readonly book = inject(AddressBookService);
  private readonly loader = inject(LoaderService);

  /** All members, waited for until they are complete; without a network those that are known. */
  async everybody(): Promise<Contact[]> {
    const { full2022AddressBookReady } = this.book;
    if (!(await firstValueFrom(full2022AddressBookReady))) {
      const complete = () => firstValueFrom(full2022AddressBookReady.pipe(filter(Boolean)));
      await this.loader.withLoader(complete, LOADS).catch(() => undefined);
    }
    const all = await firstKnown(this.book.viewAddressBook);
    return all.filter((one) => !isDeletedMember(one) && !isWaiting(one));
  }
}
