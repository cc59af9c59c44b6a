import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { dependantIdsOf } from '@common/members';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { isFor, isForChild, liveLabelIds } from './offered-products';

export interface PassBuyers {
  /** The members of the family who already have the pass. */
  holders: Contact[];
  /** The members of the family for whom the user can buy the pass. */
  usersCanBuy: Contact[];
}

/** Finds out who in the user's family has a pass, and who can still get it. */
@Injectable({ providedIn: 'root' })
export class PassBuyersService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly pus = inject(PaymentUtilsService);

  /** Returns false if the user's own record can't be found. */
  async find(pass: Product): Promise<PassBuyers | false> {
    const [me] = await this.addressBook.getMissingContact(this.account.getCurrentUser().userAccountId);
    if (!me) return false;

    const children = await Promise.all(
      dependantIdsOf(me, me.addressBookId).map((id) => this.addressBook.getMissingContact(id)),
    );
    const ids = [pass, ...pass.concessionaryProducts].map(({ stripeProductId }) => stripeProductId);
    const labels = this.labels.getSeasonContactLabelsById(0);
    const isOwn = (place: AddressLabel) => !isForChild(place);
    const buyers: PassBuyers = { holders: [], usersCanBuy: [] };
    for (const member of [me, ...children.flat()]) {
      const held = await this.pus.userHasProduct(member.userAccountId, ids);
      if (held === undefined) return false;
      if (held) {
        buyers.holders.push(member);
      } else if (isFor(pass, liveLabelIds(member.addressLabels.filter(isOwn), labels))) {
        buyers.usersCanBuy.push(member);
      }
    }
    return buyers;
  }
}
