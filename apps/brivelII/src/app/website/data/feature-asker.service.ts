import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ClubService } from '@app/session/data/club.service';
import type { Contact } from '@common/wire/contacts';
import type { WebsiteFeature } from '@common/wire/website';
import { combineLatest, map, type Observable, of } from 'rxjs';

/** Finds the person who requested a featured item, with their roles and teams. */
@Injectable({ providedIn: 'root' })
export class FeatureAskerService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);

  askerOf({ userAccountId }: Pick<WebsiteFeature, 'userAccountId'>): Observable<Contact | undefined> {
    if (userAccountId < 1) return of(undefined);
    return combineLatest([this.addressBook.getContact(userAccountId), this.labels.currentContactLabels]).pipe(
      map(([contact, labels]) => {
        const { addressBookId } = this.clubs.getCurrentClub();
        return contact && this.contactUtils.calcAllTeams([contact], labels ?? [], addressBookId)[0];
      }),
    );
  }
}
