import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { fullName, relativeIds } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';

/** Offers members who register a child those children whom their current club already knows. */
@Injectable({ providedIn: 'root' })
export class KnownChildrenService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);

  /** Leaves out children whose first names are in `entered`. */
  async choose(
    { dependants, addressBookId = 0 }: CurrentUser,
    entered: readonly string[],
  ): Promise<Partial<RegistrationPerson> | undefined> {
    const found = relativeIds(dependants, addressBookId).map(
      async (id) => this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id))[0],
    );
    const children = (await Promise.all(found))
      .filter((child) => child !== undefined)
      .filter(({ firstName }) => !entered.includes(firstName));
    if (!children.length) return undefined;

    const child = await this.alerts.choose(
      'createProfilePage.autocomplete',
      undefined,
      children.map((one) => ({ label: fullName(one), value: one })),
      'createProfilePage.footer.confirmButton',
      { backdropDismiss: false },
    );
    if (!child) return undefined;

    const { userAccountId, firstName, lastName, email, gender, dob, mobiles, countryId } = child;
    const names = { userAccountId, firstName, lastName, email, gender, countryId };
    return { ...names, dateOfBirth: dob ?? '', mobileNumber: mobiles[0]?.number ?? '' };
  }
}
