import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { fullName, relativeIds } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';
import type { AlertButton } from '@ionic/angular';

/** Offers a member who registers a child those whom their present club knows. */
@Injectable({ providedIn: 'root' })
export class KnownChildrenService {
  private readonly alerts = inject(AlertsService);
  private readonly book = inject(AddressBookService);
  private readonly language = inject(LanguageService);

  /** Without those of these first names, who are entered already. */
  async choose(
    { dependants, addressBookId = 0 }: CurrentUser,
    entered: readonly string[],
  ): Promise<Partial<RegistrationPerson> | undefined> {
    const found = relativeIds(dependants, addressBookId).map(
      async (id) => this.book.getContactSync(id) ?? (await this.book.getMissingContact(id))[0],
    );
    const children = (await Promise.all(found))
      .filter((child) => child !== undefined)
      .filter(({ firstName }) => !entered.includes(firstName));
    if (!children.length) return undefined;
    const buttons = (isChosen: boolean): AlertButton[] => [
      { text: this.language.text('Cancel'), role: 'cancel' },
      {
        text: this.language.text('createProfilePage.footer.confirmButton'),
        role: 'confirm',
        htmlAttributes: { disabled: !isChosen },
      },
    ];
    const alert = await this.alerts.create({
      header: 'createProfilePage.autocomplete',
      inputs: children.map(({ userAccountId, firstName, lastName }) => ({
        type: 'radio' as const,
        label: fullName({ firstName, lastName }),
        value: userAccountId,
        handler: () => {
          alert.buttons = buttons(true);
        },
      })),
      buttons: buttons(false),
      backdropDismiss: false,
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    const child =
      role === 'confirm' ? children.find(({ userAccountId }) => userAccountId === data?.values) : undefined;
    if (!child) return undefined;
    const { userAccountId, firstName, lastName, email, gender, dob, mobiles, countryId } = child;
    const names = { userAccountId, firstName, lastName, email, gender, countryId };
    return { ...names, dateOfBirth: dob ?? '', mobileNumber: mobiles[0]?.number ?? '' };
  }
}
