import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MembershipsNeededService } from './memberships-needed.service';
import { PaymentUtilsService } from './payment-utils.service';

/** Finds out whether members owe anything to their club. */
@Injectable({ providedIn: 'root' })
export class FamilyDuesService {
  private readonly addressBook = inject(AddressBookService);
  private readonly membershipsNeeded = inject(MembershipsNeededService);
  private readonly paymentUtils = inject(PaymentUtilsService);

  /** Whether any of these people has a payment due or needs a membership. Also false if that can't be found out. */
  async owesAnything(userAccountIds: number[]): Promise<boolean> {
    const people = await Promise.all(
      userAccountIds.map(
        async (id) =>
          this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id))[0],
      ),
    );
    const family = people.filter((person) => !!person);
    const [due, needed] = await Promise.all([
      this.paymentUtils.getPaymentsDue(userAccountIds),
      this.membershipsNeeded.getMembershipsNeeded(family),
    ]);
    // Payments in progress don't count.
    return !!(due && due.paymentsDueCountNotPending) || !!(needed && needed.people.length);
  }
}
