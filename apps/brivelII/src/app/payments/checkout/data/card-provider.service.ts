import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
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
import { bankCheck, cardEntry, type Paying } from '../checkout.screens';

/** How something with a card ended. Nobody can tell yet of what is `unknown`: ask again, don't do it again. */
export interface CardOutcome {
  status: 'completed' | 'canceled' | 'failed' | 'unknown';
  /** In words for the card's owner. */
  error?: string;
}

/** Brings cards and payments to the provider, without the product's server. */
@Injectable({ providedIn: 'root' })
export class CardProviderService {
  private readonly http = inject(HttpClient);
  private readonly modals = inject(ModalService);

  /** Asks for a card, and saves it there. */
  async saveCard(
    key: string,
    clientSecret: string,
    owner: CardBillingDetails,
    paying?: Paying,
  ): Promise<CardOutcome> {
    const save = async (card: CardDetails, billing: CardBillingDetails) => {
      const { status, error } = await this.confirm({ key, clientSecret, billing, card });
      if (status === 'unknown') throw new Error('The provider did not answer');
      return status === 'completed' ? undefined : (error ?? 'cardEntry.notTaken');
    };
    const saved = await this.modals.open(cardEntry, { billing: owner, paying, save });
    return { status: saved === undefined ? 'canceled' : saved ? 'completed' : 'unknown' };
  }

  /** Pays with a saved card. The bank may want to ask its owner. */
  confirmPayment(intent: IntentRequest): Promise<CardOutcome> {
    return this.confirm(intent);
  }

  /** What became of an intent whose end nobody heard of. */
  async retrieve({ key, clientSecret }: IntentRequest): Promise<CardOutcome> {
    try {
      return outcome(await this.ask<IntentState>('retrieve', { key, clientSecret }));
    } catch {
      return { status: 'unknown' };
    }
  }

  /** Asks for a card, and gets a token that stands for it. Nothing when the person turned back. */
  async createToken(
    key: string,
    billing: CardBillingDetails,
    paying?: Paying,
  ): Promise<CardToken | undefined> {
    let token: CardToken | undefined;
    const save = async (card: CardDetails) => {
      const answer = await this.ask<CardToken | { error: string }>('tokens', { key, card });
      if ('error' in answer) return answer.error;
      token = answer;
      return undefined;
    };
    return (await this.modals.open(cardEntry, { billing, paying, save })) ? token : undefined;
  }

  private async confirm(intent: IntentRequest): Promise<CardOutcome> {
    let state: IntentState;
    try {
      state = await this.ask('confirm', intent);
    } catch {
      // It may have arrived all the same.
      return this.retrieve(intent);
    }
    if (state.status !== 'requires_action' || !state.challenge) return outcome(state);

    const { key, clientSecret } = intent;
    const question = { intent: { key, clientSecret }, address: state.challenge };
    return (await this.modals.open(bankCheck, question)) ?? this.retrieve(intent);
  }

  private ask<Answer>(action: string, body: Partial<IntentRequest>): Promise<Answer> {
    return firstValueFrom(this.http.post<Answer>(`${Environment.cardPayments.host}/${action}`, body));
  }
}

const outcome = ({ status, error }: IntentState): CardOutcome =>
  status === 'succeeded' ? { status: 'completed' } : { status: 'failed', error };
