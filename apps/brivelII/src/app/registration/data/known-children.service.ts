/*
 * Looks up the contacts behind a user's dependants, offers those who aren't entered yet in a
 * dialog, and turns the chosen one into the beginnings of a registration person. The steps run in
 * that order within one call, and nothing is remembered between calls. The result has only the
 * fields that a contact can supply.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { fullName, relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationPerson } from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';

/** Helps members who register in another club: it offers them the children whom their current club already knows. */
@Service()
export class KnownChildrenService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);

  /** Lets the person choose a child. Leaves out children whose first names are already entered. */
  async askForKnownChild(
    user: CurrentUser,
    enteredNames: readonly string[],
  ): Promise<Partial<RegistrationPerson> | undefined> {
    const children = await this.loadChildren(user);
    // The names must match exactly: if "Ana" is entered, a contact called "Ana" is left out, but
    // "ana" is still offered.
    const missingChildren = children.filter(({ firstName }) => !enteredNames.includes(firstName));
    if (!missingChildren.length) return undefined;

    const child = await this.alerts.choose(
      'createProfilePage.autocomplete',
      undefined,
      missingChildren.map((contact) => ({ label: fullName(contact), value: contact })),
      'createProfilePage.footer.confirmButton',
      { backdropDismiss: false },
    );
    return child && toRegistrationPerson(child);
  }

  private async loadChildren({ dependants, addressBookId = 0 }: CurrentUser): Promise<Contact[]> {
    // The synchronous lookup comes first, so only contacts that it doesn't have are requested. An
    // empty answer gives undefined, which is filtered out below.
    const loadChild = async (id: number) =>
      this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id))[0];
    const childIds = relativeIds(dependants, addressBookId);
    const children = await Promise.all(childIds.map(loadChild));
    return children.filter((child) => child !== undefined);
  }
}

/**
 * A missing birthday or mobile number becomes an empty string, and only the first number is taken.
 */
function toRegistrationPerson(contact: Contact): Partial<RegistrationPerson> {
  const { userAccountId, firstName, lastName, email, gender, dob, mobiles, countryId } = contact;
  return {
    userAccountId,
    firstName,
    lastName,
    email,
    gender,
    countryId,
    dateOfBirth: dob ?? '',
    mobileNumber: mobiles[0]?.number ?? '',
  };
}
