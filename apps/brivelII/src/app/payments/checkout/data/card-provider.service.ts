import { HttpClient } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { ModalService } from '@app/shared/modal.service';
import type {
  CardBillingDetails,
  CardDetails,
  CardToken,
  IntentRequest,
  IntentState,
} from '@common/card-provider';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { bankCheck, cardEntry, type PaymentToConfirm } from '../checkout.screens';

/**
 * The result of a request about a card. If it is `unknown`, check the result again instead of repeating the request.
 */
export interface CardOutcome {
  status: 'completed' | 'canceled' | 'failed' | 'unknown';
  /** The reason for a failure, as a text for the user. */
  error?: string;
}

/** Sends cards and payments directly to the payment provider, so that card numbers never reach Brivel's server. */
@Service()
export class CardProviderService {
  private readonly http = inject(HttpClient);
  private readonly modals = inject(ModalService);

  /** Asks for the details of a card, and saves it with the provider. */
  async saveCard(
    key: string,
    clientSecret: string,
    owner: CardBillingDetails,
    payment?: PaymentToConfirm,
  ): Promise<CardOutcome> {
    const save = async (card: CardDetails, billing: CardBillingDetails) => {
      const { status, error } = await this.confirmIntent({ key, clientSecret, billing, card });
      if (status === 'unknown') throw new Error('The provider did not answer');
      if (status === 'completed') return undefined;
      return error ?? 'cardEntry.notTaken';
    };
    const isSaved = await this.modals.open(cardEntry, { billing: owner, payment, save });
    if (isSaved === undefined) return { status: 'canceled' };
    return { status: isSaved ? 'completed' : 'unknown' };
  }

  /** Pays with a saved card. The bank may ask the owner to confirm the payment. */
  confirmPayment(intent: IntentRequest): Promise<CardOutcome> {
    return this.confirmIntent(intent);
  }

  /** Checks the result of an earlier request whose answer got lost. */
  async checkIntent({ key, clientSecret }: IntentRequest): Promise<CardOutcome> {
    try {
      const state = await this.postToProvider<IntentState>('retrieve', { key, clientSecret });
      return toCardOutcome(state);
    } catch {
      return { status: 'unknown' };
    }
  }

  /** Asks for the details of a card, and returns a token for it. Returns undefined if the user cancels. */
  async createToken(
    key: string,
    billing: CardBillingDetails,
    payment?: PaymentToConfirm,
  ): Promise<CardToken | undefined> {
    let token: CardToken | undefined;
    const save = async (card: CardDetails) => {
      const answer = await this.postToProvider<CardToken | { error: string }>('tokens', { key, card });
      if ('error' in answer) return answer.error;
      token = answer;
      return undefined;
    };
    const isSaved = await this.modals.open(cardEntry, { billing, payment, save });
    return isSaved ? token : undefined;
  }

  private async confirmIntent(intent: IntentRequest): Promise<CardOutcome> {
    let state: IntentState;
    try {
      state = await this.postToProvider('confirm', intent);
    } catch {
      // The request may have arrived, although its answer got lost.
      return this.checkIntent(intent);
    }
    if (state.status !== 'requires_action' || !state.challenge) return toCardOutcome(state);

    const { key, clientSecret } = intent;
    const inputs = { intent: { key, clientSecret }, address: state.challenge };
    const outcome = await this.modals.open(bankCheck, inputs);
    return outcome ?? this.checkIntent(intent);
  }

  private postToProvider<Answer>(action: string, body: Partial<IntentRequest>): Promise<Answer> {
    return firstValueFrom(this.http.post<Answer>(`${Environment.cardPayments.host}/${action}`, body));
  }
}

const toCardOutcome = ({ status, error }: IntentState): CardOutcome =>
  status === 'succeeded' ? { status: 'completed' } : { status: 'failed', error };
