import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from './club-invoices.service';
import { MembershipsNeededService } from './memberships-needed.service';

/** Whether people have anything to settle with their club. */
@Injectable({ providedIn: 'root' })
export class FamilyDuesService {
  private readonly book = inject(AddressBookService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly memberships = inject(MembershipsNeededService);

  /** Something to pay, or a membership that they need. False, too, when that can't be found out. */
  async has(userAccountIds: number[]): Promise<boolean> {
    const people = await Promise.all(
      userAccountIds.map(
        async (id) => this.book.getContactSync(id) ?? (await this.book.getMissingContact(id))[0],
      ),
    );
    const family = people.filter((person) => !!person);
    const [due, needed] = await Promise.all([
      this.invoices.getPaymentsDue(userAccountIds),
      this.memberships.of(family),
    ]);
    return !!(due && due.length) || !!(needed && needed.people.length);
  }
}
