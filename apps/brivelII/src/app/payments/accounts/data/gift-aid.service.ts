/*
 * Follows up a payment by finding the invoices with a donation and, for a British club, asking the
 * payer for a declaration. The charity must be known and not rejected before the dialog opens. The
 * dialog returns a donor ID, under which each of the donations is then registered.
 */
import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { SwiftAidApiService } from '../../checkout/data/swift-aid-api.service';

type PaidInvoice = Pick<Invoice, 'stripeInvoiceId' | 'stripeInvoiceItems'>;

/** Asks donors whether a British club may claim back the tax that they have paid on their donation (Gift Aid). */
@Service()
export class GiftAidService {
  private readonly account = inject(UserAccountService);
  private readonly api = inject(SwiftAidApiService);
  private readonly modals = inject(ModalService);

  /** Offers Gift Aid after a payment that contains a donation. An error here doesn't affect the donation. */
  async offerGiftAid(paidInvoices: readonly PaidInvoice[]): Promise<void> {
    const donations = paidInvoices.filter(containsDonation);
    const { countryCode = '' } = this.account.clubService.getCurrentClub();
    const isBritishClub = countryCode.toLowerCase() === 'gb';
    // Checked before the first request, so other payments cause no traffic. A club without a
    // country code counts as not British.
    if (!donations.length || !isBritishClub) return;

    try {
      await this.askForDeclaration(donations);
    } catch (error) {
      // Only failed requests end here quietly. Other errors are thrown on, so that programming
      // mistakes stay visible.
      if (!(error instanceof RequestError)) throw error;
      console.warn('Nobody was asked for Gift Aid', error.message);
    }
  }

  private async askForDeclaration(donations: readonly PaidInvoice[]): Promise<void> {
    const { attributes = [], getWarranted } = await this.api.getCharityId();
    const charityId = attributes.at(-1)?.value;
    // Only an explicit `false` counts as a rejection; a reply without `getWarranted` lets the
    // question go ahead.
    const isRejected = getWarranted?.warranted === false;
    if (!charityId || isRejected) return;

    const user = this.account.getCurrentUser();
    const { giftAidDeclaration } = await import('@app/fundraising/fundraising.screens');
    const donorId = await this.modals.open(giftAidDeclaration, { user });
    // Without a donor ID from the dialog, nothing is registered.
    if (!donorId) return;

    // One declaration serves the whole payment: two invoices with donations lead to two calls with
    // the same `donorId`.
    for (const donation of donations) {
      this.api.makeDonation(charityId, donorId, donation.stripeInvoiceId);
    }
  }
}

function containsDonation({ stripeInvoiceItems }: PaidInvoice): boolean {
  // One donation among other items is enough, and an invoice without items doesn't count.
  return stripeInvoiceItems.some(
    ({ stripeInvoiceProduct }) => stripeInvoiceProduct.stripeProductTypeId === ProductType.Donation,
  );
}
