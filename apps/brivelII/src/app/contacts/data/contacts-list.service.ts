import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { countsAsActive, isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { combineLatest, distinctUntilChanged, map, type Observable, shareReplay } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

const collator = new Intl.Collator();

/** The members whom lists show: by last name, without those who wait or are inactive. */
@Injectable({ providedIn: 'root' })
export class ContactsListService {
  private readonly book = inject(AddressBookService);
  private readonly user = inject(UserAccountService);
  private readonly known = combineLatest([
    this.book.viewAddressBook,
    inject(ClubService).currentClub,
    inject(ContactLabelService).currentContactLabels,
  ]);

  /** Undefined until club, labels and members are known. */
  readonly viewContacts: Observable<Contact[] | undefined> = this.known.pipe(
    map(([contacts, club, labels]) => {
      if (!contacts?.length || !labels || !club.club) return undefined;
      return this.list(contacts, club.registrationSettings?.newMembersInactive);
    }),
    distinctUntilChanged(),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  /** Not in a club that has no teams yet. */
  readonly gotData: Observable<boolean> = this.known.pipe(
    map(([contacts, club, labels]) => !!contacts?.length && !!labels?.length && !!club.club),
    distinctUntilChanged(),
  );

  wsSyncAddressBook(): Promise<Contact[] | undefined> {
    return this.book.wsSyncAddressBook(true);
  }

  sortByLastName(a: Contact, b: Contact): number {
    return collator.compare(a.lastName ?? '', b.lastName ?? '');
  }

  private list(contacts: Contact[], newMembersInactive?: boolean): Contact[] {
    const everybody = this.user.isSupportUser();
    return contacts
      .filter(
        (contact) =>
          (everybody || !isDeletedMember(contact)) &&
          countsAsActive(contact, newMembersInactive) &&
          !isWaiting(contact),
      )
      .sort(this.sortByLastName);
  }
}
