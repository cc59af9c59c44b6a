import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isDeletedMember, isListedAsActive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { combineLatest, distinctUntilChanged, map, type Observable, shareReplay } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

const collator = new Intl.Collator();

/** The members who appear in lists. Inactive ones and those who are waiting to be accepted are left out. */
@Injectable({ providedIn: 'root' })
export class ContactsListService {
  private readonly addressBook = inject(AddressBookService);
  private readonly account = inject(UserAccountService);
  private readonly known = combineLatest([
    this.addressBook.viewAddressBook,
    inject(ClubService).currentClub,
    inject(ContactLabelService).currentContactLabels,
  ]);

  private last?: { contacts: Contact[]; newMembersInactive?: boolean; listed: Contact[] };

  /** The members in no particular order. Undefined until the club, its teams and its members have loaded. */
  readonly members: Observable<Contact[] | undefined> = this.known.pipe(
    map(([contacts, club, labels]) => {
      if (!contacts?.length || !labels || !club.club) return undefined;
      return this.list(contacts, club.registrationSettings?.newMembersInactive);
    }),
    distinctUntilChanged(),
  );
  /** The members by last name. */
  readonly viewContacts: Observable<Contact[] | undefined> = this.members.pipe(
    map((members) => members && [...members].sort(this.sortByLastName)),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  /** True when everything has loaded. In a club without teams, it stays false. */
  readonly gotData: Observable<boolean> = this.known.pipe(
    map(([contacts, club, labels]) => !!contacts?.length && !!labels?.length && !!club.club),
    distinctUntilChanged(),
  );

  wsSyncAddressBook(): Promise<Contact[] | undefined> {
    return this.addressBook.wsSyncAddressBook(true);
  }

  sortByLastName(a: Contact, b: Contact): number {
    return collator.compare(a.lastName ?? '', b.lastName ?? '');
  }

  /**
   * Returns the same array while nothing has changed, so that a page doesn't have to sort thousands of members each
   * time it opens.
   */
  private list(contacts: Contact[], newMembersInactive?: boolean): Contact[] {
    const { last } = this;
    if (last?.contacts === contacts && last.newMembersInactive === newMembersInactive) return last.listed;

    const everybody = this.account.isSupportUser();
    const listed = contacts.filter(
      (contact) =>
        (everybody || !isDeletedMember(contact)) &&
        isListedAsActive(contact, newMembersInactive) &&
        !isWaiting(contact),
    );
    this.last = { contacts, newMembersInactive, listed };
    return listed;
  }
}
