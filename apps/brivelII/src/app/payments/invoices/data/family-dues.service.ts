import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import type { Contact } from '@common/wire/contacts';
import { MembershipsNeededService } from './memberships-needed.service';
import { PaymentUtilsService } from './payment-utils.service';

/** Finds out whether members owe anything to their club. */
@Service()
export class FamilyDuesService {
  private readonly addressBook = inject(AddressBookService);
  private readonly membershipsNeeded = inject(MembershipsNeededService);
  private readonly paymentUtils = inject(PaymentUtilsService);

  /** Whether any of these people has a payment due or needs a membership. Returns false if a request fails. */
  async owesAnything(userAccountIds: number[]): Promise<boolean> {
    const contacts = await Promise.all(userAccountIds.map((id) => this.findContact(id)));
    const family = contacts.filter((contact) => !!contact);
    const [paymentsDue, membershipsNeeded] = await Promise.all([
      this.paymentUtils.getPaymentsDue(userAccountIds),
      this.membershipsNeeded.getMembershipsNeeded(family),
    ]);
    // Payments in progress don't count.
    const hasPaymentDue = !!paymentsDue && paymentsDue.paymentsDueCountNotPending > 0;
    const needsMembership = !!membershipsNeeded && membershipsNeeded.people.length > 0;
    return hasPaymentDue || needsMembership;
  }

  private async findContact(userAccountId: number): Promise<Contact | undefined> {
    const knownContact = this.addressBook.getContactSync(userAccountId);
    if (knownContact) return knownContact;

    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    return contact;
  }
}
