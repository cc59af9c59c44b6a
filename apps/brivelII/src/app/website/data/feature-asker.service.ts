/*
 * Combines a contact from the address book with the club's current labels, from which the teams
 * are calculated. The result is a stream, so it emits again whenever the contact or the labels
 * change.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ClubService } from '@app/session/data/club.service';
import type { Contact } from '@common/wire/contacts';
import type { WebsiteFeature } from '@common/wire/website';
import { combineLatest, map, type Observable, of } from 'rxjs';

/** Finds the member who asked to feature an event or a page on the website, with their roles and teams. */
@Service()
export class FeatureAskerService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);

  findRequester({ userAccountId }: Pick<WebsiteFeature, 'userAccountId'>): Observable<Contact | undefined> {
    // For an id below 1, the address book isn't asked: the stream emits undefined once and
    // completes.
    if (userAccountId < 1) return of(undefined);

    const requester = this.addressBook.getContact(userAccountId);
    // Emits nothing until both the contact and the labels have arrived. Missing labels count as an
    // empty list.
    return combineLatest([requester, this.labels.currentContactLabels]).pipe(
      map(([contact, labels]) => {
        if (!contact) return undefined;
        const { addressBookId } = this.clubs.getCurrentClub();
        const [contactWithTeams] = this.contactUtils.calcAllTeams([contact], labels ?? [], addressBookId);
        return contactWithTeams;
      }),
    );
  }
}
