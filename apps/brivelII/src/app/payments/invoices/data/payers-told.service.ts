/*
 * Settles in one method whether people hear of a new invoice. It first sorts out who can't be
 * reached, then either informs the user that nobody can, or builds one message from translated
 * parts and turns the answer into a result. The address book is read synchronously, so waiting
 * starts only with the dialogs.
 */
import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { hears } from '@app/contacts/data/hears';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type Person = Pick<Contact, 'userAccountId'> & Partial<Pick<Contact, 'firstName' | 'lastName'>>;

/** Asks the user whether members should be notified of a new invoice, and names those who can't be reached. */
@Injectable({ providedIn: 'root' })
export class PayerNotificationService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);

  /** Returns undefined if the user cancels. */
  async askWhetherToNotify(people: readonly Person[]): Promise<{ notify: boolean } | undefined> {
    const [only] = people;
    // Has to come before the comparison of lengths: for an empty list, 0 === 0 would look as if
    // nobody could be reached.
    if (!only) return { notify: false };

    const about = { count: people.length, name: fullName(only) };
    // Also handed to the check itself, so that it can look up further contacts by their id.
    const find = (id: number) => this.addressBook.getContactSync(id);
    const unheard = people.filter(({ userAccountId }) => !hears(find(userAccountId), find));
    if (unheard.length === people.length) {
      await this.alerts.showMessage(undefined, this.language.text('payments.memberships.notOpened', about));
      return { notify: false };
    }

    // Stays empty when everybody can be reached, so the message ends without a stray line break.
    const others = unheard.length
      ? markup`<br><br>${this.language.text('payments.memberships.someNotOpened', { count: unheard.length })}`
      : '';
    const [before = '', after = ''] = this.language.text('payments.memberships.notifyLater').split('brivel');
    const question = this.language.text('payments.memberships.notifyText', about);
    const message = markup`${question}<br><br>${before}<strong>brivel</strong>${after}${others}`;
    const ways = { cancel: 'Cancel', no: 'No', yes: 'Yes' };
    const answer = await this.alerts.ask('payments.memberships.notifyUser', message, ways);
    // A falsy answer is passed on unchanged, while 'no' becomes { notify: false }.
    return answer && { notify: answer === 'yes' };
  }
}
