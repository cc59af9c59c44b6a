import { inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { firstKnown } from '@common/first-known';
import { isDeletedMember, isWaiting, refusedToBeNamed } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { filter, firstValueFrom } from 'rxjs';

/** On a new device the members come bit by bit. */
const LOADS = 15_000;

/** Whom a page of the website can name. */
@Injectable({ providedIn: 'root' })
export class SiteMembersService {
  private readonly book = inject(AddressBookService);
  private readonly loader = inject(LoaderService);

  private readonly known = toSignal(this.book.viewAddressBook);
  private readonly isComplete = toSignal(this.book.full2022AddressBookReady);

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

  /** Why visitors don't see a member who was chosen for the site: a key of the dictionary, or nothing. */
  whyLeftOut(userAccountId: number): string {
    this.known();
    const contact = this.book.getContactSync(userAccountId);
    const isGone = contact ? isDeletedMember(contact) : this.isComplete();
    if (isGone) return 'website.leftOut.gone';
    return contact && refusedToBeNamed(contact) ? 'website.leftOut.refused' : '';
  }
}
