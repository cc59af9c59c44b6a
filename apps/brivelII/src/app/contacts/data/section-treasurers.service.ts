/*
 * Works out the ids of section treasurers from the members and the labels, and hands them over as
 * a new set after each change. The constructor subscribes, so this only starts once something
 * injects the service.
 */
import { inject, Service } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { isSectionTreasurer, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { combineLatest } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

/** Tells `GeneralUtilsService` who the treasurers of sections are. */
@Service()
export class SectionTreasurersService {
  constructor() {
    const generalUtils = inject(GeneralUtilsService);
    const memberChanges = inject(AddressBookService).viewAddressBook;
    const labelChanges = inject(ContactLabelService).currentContactLabels;
    // Nothing is set until both sources have emitted. The defaults turn an undefined list into an
    // empty one, which gives an empty set.
    combineLatest([memberChanges, labelChanges]).subscribe(([members = [], labels = []]) => {
      generalUtils.sectionTreasurers = findTreasurerIds(members, labels);
    });
  }
}

function findTreasurerIds(members: Contact[], labels: ContactLabel[]): Set<number> {
  const labelMap = labelsById(labels);
  const treasurers = members.filter((member) => isSectionTreasurer(member, labelMap));
  return new Set(treasurers.map(({ userAccountId }) => userAccountId));
}
