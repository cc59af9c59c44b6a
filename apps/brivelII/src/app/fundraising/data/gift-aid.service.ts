import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { giftAidDeclaration } from '../fundraising.screens';
import { SwiftAidApiService } from './swift-aid-api.service';

/** Asks donors whether a British club may claim back the tax that they have paid on their donation (Gift Aid). */
@Injectable({ providedIn: 'root' })
export class GiftAidService {
  private readonly account = inject(UserAccountService);
  private readonly api = inject(SwiftAidApiService);
  private readonly modals = inject(ModalService);

  /** Offers Gift Aid after a payment that contains a donation. An error here doesn't affect the donation. */
  async offerGiftAid(
    paid: readonly Pick<Invoice, 'stripeInvoiceId' | 'stripeInvoiceItems'>[],
  ): Promise<void> {
    const { countryCode = '' } = this.account.clubService.getCurrentClub();
    const donations = paid.filter(({ stripeInvoiceItems }) =>
      stripeInvoiceItems.some(
        (item) => item.stripeInvoiceProduct.stripeProductTypeId === ProductType.Donation,
      ),
    );
    if (!donations.length || countryCode.toLowerCase() !== 'gb') return;
    try {
      const { attributes = [], getWarranted } = await this.api.getCharityId();
      const charityId = attributes.at(-1)?.value;
      if (!charityId || getWarranted?.warranted === false) return;
      const donorId = await this.modals.open(giftAidDeclaration, { user: this.account.getCurrentUser() });
      if (donorId) {
        for (const gift of donations) {
          this.api.makeDonation(charityId, donorId, gift.stripeInvoiceId);
        }
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('Nobody was asked for Gift Aid', error.message);
    }
  }
}
