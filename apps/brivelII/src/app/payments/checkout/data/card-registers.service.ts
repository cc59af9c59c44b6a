import { inject, Injectable } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { Environment } from '@common/environment';
import type { CardSetup } from '@common/wire/payments/checkout';

/** What became of the cards that a member has lately tried to save. */
@Injectable({ providedIn: 'root' })
export class CardRegistersService {
  private readonly wss = inject(WebsocketService);

  /** False when the server has nothing to tell. */
  async userCardRegisters(targetUserAccountId: number): Promise<CardSetup[] | false> {
    const request = { targetUserAccountId, livemode: Environment.production };
    try {
      return (await this.wss.request('userCardRegisters', request)).setupIntents ?? false;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn(`userCardRegisters failed ${error.message}`);
      return false;
    }
  }
}
