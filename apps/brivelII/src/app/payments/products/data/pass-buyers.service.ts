import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { dependantIdsOf } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { getTeamIds, isInTeamAsParent, isProductForTeams } from './offered-products';
import { getSellableIds } from './ordered-options';

export interface PassBuyers {
  /** The members of the family who already have the pass. */
  holders: Contact[];
  /** The members of the family for whom the user can buy the pass. */
  usersCanBuy: Contact[];
}

/** Finds out who in the user's family has a pass, and who can still get it. */
@Service()
export class PassBuyersService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly paymentUtils = inject(PaymentUtilsService);

  /** Returns false if a request fails, or if the user's own record can't be found. */
  async findBuyers(pass: Product): Promise<PassBuyers | false> {
    const { userAccountId } = this.account.getCurrentUser();
    const [currentMember] = await this.addressBook.getMissingContact(userAccountId);
    if (!currentMember) return false;

    const dependantIds = dependantIdsOf(currentMember, currentMember.addressBookId);
    const dependants = await Promise.all(dependantIds.map((id) => this.addressBook.getMissingContact(id)));
    const passIds = getSellableIds(pass);
    const labels = this.labels.getSeasonContactLabelsById(0);
    const buyers: PassBuyers = { holders: [], usersCanBuy: [] };
    for (const member of [currentMember, ...dependants.flat()]) {
      const hasPass = await this.paymentUtils.userHasProduct(member.userAccountId, passIds);
      const hasRequestFailed = hasPass === undefined;
      if (hasRequestFailed) return false;

      if (hasPass) {
        buyers.holders.push(member);
      } else if (isPassForMember(pass, member, labels)) {
        buyers.usersCanBuy.push(member);
      }
    }
    return buyers;
  }
}

/** Whether the pass is for one of the member's teams. Teams in which they are only a parent don't count. */
function isPassForMember(pass: Product, member: Contact, labels: readonly ContactLabel[]): boolean {
  const ownLabels = member.addressLabels.filter((addressLabel) => !isInTeamAsParent(addressLabel));
  return isProductForTeams(pass, getTeamIds(ownLabels, labels));
}
