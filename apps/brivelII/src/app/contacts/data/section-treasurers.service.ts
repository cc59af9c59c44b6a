import { inject, Injectable } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { isSectionTreasurer, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { combineLatest } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

/** Tells `GeneralUtilsService` who the treasurers of sections are. */
@Injectable({ providedIn: 'root' })
export class SectionTreasurersService {
  constructor() {
    const utils = inject(GeneralUtilsService);
    const members = inject(AddressBookService).viewAddressBook;
    const labels = inject(ContactLabelService).currentContactLabels;
    combineLatest([members, labels]).subscribe(([contacts = [], known = []]) => {
      utils.sectionTreasurers = treasurers(contacts, known);
    });
  }
}

function treasurers(members: Contact[], labels: ContactLabel[]): Set<number> {
  const known = labelsById(labels);
  return new Set(
    members.filter((member) => isSectionTreasurer(member, known)).map(({ userAccountId }) => userAccountId),
  );
}
