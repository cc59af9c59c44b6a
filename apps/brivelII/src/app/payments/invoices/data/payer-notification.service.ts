/*
 * Works out whether people are to be told of a new invoice, and puts the question to the user only
 * if somebody can receive messages. An empty list, or one in which nobody can be reached, gives a
 * refusal without a question. Otherwise the number of unreachable people goes into the text of the
 * dialog, and the chosen button becomes the result. Callers must tell undefined, which is no
 * decision, from a decision not to notify.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { receivesMessages } from '@app/contacts/data/receives-messages';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { type Markup, markup } from '@app/platform/data/markup';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';

type Person = Pick<Contact, 'userAccountId'> & Partial<Pick<Contact, 'firstName' | 'lastName'>>;

/** Asks the user whether members should be notified of a new invoice, and names those who can't be reached. */
@Service()
export class PayerNotificationService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);

  /** Returns undefined if the user cancels. */
  async askWhetherToNotify(people: readonly Person[]): Promise<{ notify: boolean } | undefined> {
    const [firstPerson] = people;
    if (!firstPerson) return { notify: false };

    const values = { count: people.length, name: fullName(firstPerson) };
    const findContact = (userAccountId: number) => this.addressBook.getContactSync(userAccountId);
    const unreachablePeople = people.filter(
      ({ userAccountId }) => !receivesMessages(findContact(userAccountId), findContact),
    );
    // With three people of whom two are unreachable, 2 === 3 fails, so the question is still asked
    // and its warning counts 2.
    if (unreachablePeople.length === people.length) {
      const message = this.language.text('payments.memberships.notOpened', values);
      await this.alerts.showMessage(undefined, message);
      return { notify: false };
    }

    const question = this.language.text('payments.memberships.notifyText', values);
    const message = this.createMessage(question, unreachablePeople.length);
    const buttons = { cancel: 'Cancel', no: 'No', yes: 'Yes' };
    const answer = await this.alerts.ask('payments.memberships.notifyUser', message, buttons);
    // Cancelling has to arrive here as a falsy answer, because the string 'cancel' would become {
    // notify: false }.
    return answer ? { notify: answer === 'yes' } : undefined;
  }

  /** Adds to the question how to notify members later, and how many of them can't be reached. */
  private createMessage(question: string, unreachableCount: number): Markup {
    // The translated text needs the word exactly once: without it, the bold word lands at the end,
    // and anything after a second occurrence is dropped.
    const [textBefore = '', textAfter = ''] = this.language
      .text('payments.memberships.notifyLater')
      .split('brivel');
    const message = markup`${question}<br><br>${textBefore}<strong>brivel</strong>${textAfter}`;
    if (!unreachableCount) return message;

    const warning = this.language.text('payments.memberships.someNotOpened', { count: unreachableCount });
    return markup`${message}<br><br>${warning}`;
  }
}
