import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MembershipsNeededService } from './memberships-needed.service';
import { PaymentUtilsService } from './payment-utils.service';

/** Whether people have anything to settle with their club. */
@Injectable({ providedIn: 'root' })
export class FamilyDuesService {
  private readonly addressBook = inject(AddressBookService);
  private readonly memberships = inject(MembershipsNeededService);
  private readonly paymentUtils = inject(PaymentUtilsService);

  /** Something to pay, or a membership that they need. False, too, when that can't be found out. */
  async has(userAccountIds: number[]): Promise<boolean> {
    const people = await Promise.all(
      userAccountIds.map(
        async (id) =>
          this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id))[0],
      ),
    );
    const family = people.filter((person) => !!person);
    const [due, needed] = await Promise.all([
      this.paymentUtils.getPaymentsDue(userAccountIds),
      this.memberships.of(family),
    ]);
    // What is on its way is nobody's to pay.
    return !!(due && due.paymentsDueCountNotPending) || !!(needed && needed.people.length);
  }
}
