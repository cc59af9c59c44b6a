import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { GiftAidDonor } from '@common/wire/fundraising';
import type { Reply } from '@common/wire/wire';
import { StripeService } from './stripe.service';

/**
 * Connects to the agency that claims tax back on donations to British clubs. All requests throw a `RequestError` if
 * they fail.
 */
@Service()
export class SwiftAidApiService {
  private readonly socket = inject(WebsocketService);
  /** Whether payments are only tests. No tax is claimed back for these. */
  private readonly sandbox = !inject(StripeService).checkLiveMode();
  private lastDonationId = 0;

  getCharityId(): Promise<Reply<'getCharityId'>> {
    return this.socket.request('getCharityId', { getWarranted: true, sandbox: this.sandbox });
  }

  setCharityId(charityId: string): Promise<Reply<'setCharityId'>> {
    return this.socket.request('setCharityId', { charityId, sandbox: this.sandbox });
  }

  getWarranted(hmrcCustomerId: string): Promise<Reply<'getWarranted'>> {
    return this.socket.request('getWarranted', { hmrcCustomerId, sandbox: this.sandbox });
  }

  getDonor(email: string, mobileNumber: string): Promise<Reply<'getDonor'>> {
    return this.socket.request('getDonor', { email, mobileNumber });
  }

  /** Returns the donor's id. With `getActiveAuth`, the answer also says whether their declaration is still valid. */
  getDonorId(userAccountId: number, getActiveAuth: boolean): Promise<Reply<'getDonorId'>> {
    return this.socket.request('getDonorId', { getActiveAuth, userAccountId, sandbox: this.sandbox });
  }

  getDonorActiveAuth(donorId: string): Promise<Reply<'getDonorActiveAuth'>> {
    return this.socket.request('getDonorActiveAuth', { donorId, sandbox: this.sandbox });
  }

  /** Stores the donor's declaration, which authorises the agency to claim tax back. */
  setDonorActiveAuth(donor: GiftAidDonor, donorId: string): Promise<Reply<'setDonorActiveAuth'>> {
    const { firstName, lastName, addressLine1, postCode, country } = donor;
    const declaration = { firstName, lastName, addressLine1, postCode, country };
    return this.socket.request('setDonorActiveAuth', { donorId, ...declaration, sandbox: this.sandbox });
  }

  createDonor(donor: GiftAidDonor): Promise<Reply<'createDonor'>> {
    return this.socket.request('createDonor', { ...donor, sandbox: this.sandbox });
  }

  /** Reports a donation. The app doesn't wait for the answer, because an error doesn't affect the donation. */
  makeDonation(charityId: string, donorId: string, stripeInvoiceId: number): void {
    const donationId = this.nextDonationId();
    const donation = { charityId, donationId, donorId, stripeInvoiceId, sandbox: this.sandbox };
    this.socket.request('makeDonation', donation).catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
      console.warn('The donation was not reported', error.message);
    });
  }

  /** Returns the current time, or a higher number if the previous donation already has this id. */
  private nextDonationId(): string {
    this.lastDonationId = Math.max(Date.now(), this.lastDonationId + 1);
    return String(this.lastDonationId);
  }
}
