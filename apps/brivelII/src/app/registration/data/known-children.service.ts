import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';

/** Offers a member who registers a child those whom their present club knows. */
@Injectable({ providedIn: 'root' })
export class KnownChildrenService {
  private readonly alerts = inject(AlertsService);
  private readonly book = inject(AddressBookService);

  async choose({ dependants, addressBookId = 0 }: CurrentUser): Promise<Contact | undefined> {
    const found = relativeIds(dependants, addressBookId).map(
      async (id) => this.book.getContactSync(id) ?? (await this.book.getMissingContact(id))[0],
    );
    const children = (await Promise.all(found)).filter((child) => child !== undefined);
    if (!children.length) return undefined;
    const alert = await this.alerts.create({
      header: 'createProfilePage.autocomplete',
      inputs: children.map(({ userAccountId, firstName, lastName }) => ({
        type: 'radio' as const,
        label: `${firstName} ${lastName}`,
        value: userAccountId,
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'createProfilePage.footer.confirmButton', role: 'confirm' },
      ],
      backdropDismiss: false,
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    return role === 'confirm'
      ? children.find(({ userAccountId }) => userAccountId === data?.values)
      : undefined;
  }
}
