import { inject, Injectable } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CardSetup } from '@common/wire/payments/checkout';
import { StripeService } from './stripe.service';

/** What became of the cards that a member has lately tried to save. */
@Injectable({ providedIn: 'root' })
export class CardRegistersService {
  private readonly wss = inject(WebsocketService);
  private readonly stripeKeys = inject(StripeService);

  /** False when the server has nothing to tell. */
  async userCardRegisters(targetUserAccountId: number): Promise<CardSetup[] | false> {
    const request = { targetUserAccountId, livemode: this.stripeKeys.checkLiveMode() };
    try {
      return (await this.wss.request('userCardRegisters', request)).setupIntents ?? false;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn(`userCardRegisters failed ${error.message}`);
      return false;
    }
  }
}
