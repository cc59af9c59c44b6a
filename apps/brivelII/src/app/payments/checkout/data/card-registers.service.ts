import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CardSetup } from '@common/wire/payments/checkout';
import { StripeService } from './stripe.service';

/** Finds out whether the cards that a member has recently tried to save were accepted. */
@Service()
export class CardRegistersService {
  private readonly socket = inject(WebsocketService);
  private readonly stripeKeys = inject(StripeService);

  /** Returns the member's recent attempts to save a card, or false if the request fails. */
  async userCardRegisters(targetUserAccountId: number): Promise<CardSetup[] | false> {
    const request = { targetUserAccountId, livemode: this.stripeKeys.checkLiveMode() };
    try {
      const { setupIntents } = await this.socket.request('userCardRegisters', request);
      return setupIntents ?? false;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn(`userCardRegisters failed ${error.message}`);
      return false;
    }
  }
}
