import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isDeletedMember, isListedAsActive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { combineLatest, distinctUntilChanged, map, type Observable, shareReplay } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

const collator = new Intl.Collator();

/** The members who appear in lists. Inactive ones and those who are waiting to be accepted are left out. */
@Service()
export class ContactsListService {
  private readonly addressBook = inject(AddressBookService);
  private readonly account = inject(UserAccountService);
  private readonly loadedData = combineLatest([
    this.addressBook.viewAddressBook,
    inject(ClubService).currentClub,
    inject(ContactLabelService).currentContactLabels,
  ]);

  private lastResult?: { contacts: Contact[]; newMembersInactive?: boolean; listedMembers: Contact[] };

  /** The members in no particular order. Undefined until the club, its teams and its members have loaded. */
  readonly members: Observable<Contact[] | undefined> = this.loadedData.pipe(
    map(([contacts, club, labels]) => {
      if (!contacts?.length || !labels || !club.club) return undefined;
      return this.listMembers(contacts, club.registrationSettings?.newMembersInactive);
    }),
    distinctUntilChanged(),
  );
  /** The members by last name. */
  readonly viewContacts: Observable<Contact[] | undefined> = this.members.pipe(
    map((members) => members && [...members].sort(this.sortByLastName)),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  /** True when everything has loaded. In a club without teams, it stays false. */
  readonly gotData: Observable<boolean> = this.loadedData.pipe(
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
  private listMembers(contacts: Contact[], newMembersInactive?: boolean): Contact[] {
    const { lastResult } = this;
    const isUnchanged =
      lastResult?.contacts === contacts && lastResult.newMembersInactive === newMembersInactive;
    if (isUnchanged) return lastResult.listedMembers;

    const includeDeleted = this.account.isSupportUser();
    const listedMembers = contacts.filter(
      (contact) =>
        (includeDeleted || !isDeletedMember(contact)) &&
        isListedAsActive(contact, newMembersInactive) &&
        !isWaiting(contact),
    );
    this.lastResult = { contacts, newMembersInactive, listedMembers };
    return listedMembers;
  }
}
