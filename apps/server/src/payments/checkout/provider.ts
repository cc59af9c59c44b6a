import type { CardDetails, CardToken, IntentRequest, IntentState } from '@common/card-provider';
import { Environment } from '@common/environment';
import type { Forms } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { FileResponse, refuseUnless, type Paths } from '../../handlers';
import { parseForm } from '../../shapes';
import { areaState, type World } from '../../world';
import { externalFormPage } from './outside-page';

/** A card as the payment provider stores it. */
interface ProviderCard {
  id: string;
  brand: string;
  last4: string;
  funding: string;
  expMonth: number;
  expYear: number;
}

/** An attempt to save a card or to pay with one. */
export interface Intent {
  id: string;
  clientSecret: string;
  livemode: boolean;
  startedAt: number;
  /** The person who saves a card or pays. */
  userAccountId: number;
  status: IntentState['status'];
  error?: string;
  card?: ProviderCard;
  payment?: { amount: number; currency: string; account: string };
  /** Identifies the question that the bank asks the card’s owner. */
  challenge?: string;
}

/** Test cards with these last digits fail or ask for confirmation. All others work. */
const DECLINED_CARD = '0002';
const CARD_WITHOUT_FUNDS = '9995';
const CARD_TO_CONFIRM = '3220';

const EXPIRED_CARD_MESSAGE = 'Your card has expired.';

const hasExpired = ({ expMonth, expYear }: Pick<CardDetails, 'expMonth' | 'expYear'>) =>
  new Date(expYear, expMonth) < new Date();

/** Stands in for the provider of card payments. */
class CardProvider {
  private readonly intents = new Map<string, Intent>();
  private readonly cards = new Map<string, ProviderCard>();
  private readonly tokens = new Map<string, ProviderCard>();

  constructor(private readonly world: World) {}

  // These methods are called by the server.

  startCardSetup(userAccountId: number): Intent {
    return this.addIntent({ userAccountId, status: 'requires_payment_method' });
  }

  /** Charges a card. The payment may have to wait until the card’s owner has confirmed it with the bank. */
  chargeCard(userAccountId: number, cardId: string, payment: NonNullable<Intent['payment']>): Intent {
    const card = this.cards.get(cardId);
    refuseUnless(card, 'This card wasn’t saved. Please add it again.');
    refuseUnless(payment.amount > 0, 'There is nothing to pay');
    const intent = this.addIntent({ userAccountId, card, payment, status: 'requires_confirmation' });
    const error =
      card.last4 === CARD_WITHOUT_FUNDS
        ? 'Your card has no funds.'
        : hasExpired(card) && EXPIRED_CARD_MESSAGE;
    if (error) return Object.assign(intent, { status: 'requires_payment_method', error });
    return Object.assign(intent, {
      status: card.last4 === CARD_TO_CONFIRM ? 'requires_action' : 'succeeded',
    });
  }

  /** Creates a successful payment for testing. */
  createTestPayment(userAccountId: number, payment: NonNullable<Intent['payment']>): Intent {
    refuseUnless(this.world.testPayments, 'Payments are real here');
    return this.addIntent({ userAccountId, payment, status: 'succeeded' });
  }

  findIntent(id: string): Intent | undefined {
    return this.intents.get(id);
  }

  /**
   * Cancels a payment that is waiting for the bank. Returns the payment, which may also have succeeded already, or
   * undefined if it had failed.
   */
  cancelPayment(id: string): Intent | undefined {
    const intent = this.intents.get(id);
    if (intent?.status === 'requires_action') {
      const error = 'This was paid in another way.';
      Object.assign(intent, { status: 'requires_payment_method', challenge: undefined, error });
      return intent;
    }
    return intent?.status === 'succeeded' ? intent : undefined;
  }

  saveCard(details: CardDetails): ProviderCard {
    const number = details.number.replace(/\D/g, '');
    const card = {
      id: `card_${randomUUID()}`,
      brand: /^4/.test(number)
        ? 'Visa'
        : /^5/.test(number)
          ? 'Mastercard'
          : /^3/.test(number)
            ? 'Amex'
            : 'Card',
      last4: number.slice(-4),
      funding: 'debit',
      expMonth: details.expMonth,
      expYear: details.expYear,
    };
    this.cards.set(card.id, card);
    return card;
  }

  redeemToken(id: string): ProviderCard | undefined {
    const card = this.tokens.get(id);
    this.tokens.delete(id);
    return card;
  }

  // These methods are called by the app, which only knows the public key and the secret of one intent.

  confirmIntent({ card, paymentMethodId, account, ...request }: IntentRequest): IntentState {
    const intent = this.findByClientSecret(request);
    if (intent.status === 'succeeded') return this.toIntentState(intent);
    if (intent.payment) {
      const fits = intent.card?.id === paymentMethodId && intent.payment.account === account;
      refuseUnless(fits, 'This payment was started with another card');
      if (intent.status === 'requires_action' && !intent.challenge) {
        Object.assign(intent, { challenge: randomUUID(), error: undefined });
      }
      return this.toIntentState(intent);
    }

    refuseUnless(card, 'No card was given');
    intent.error = this.cardProblem(card);
    if (!intent.error) {
      Object.assign(intent, { card: this.saveCard(card), status: 'succeeded' });
    }
    return this.toIntentState(intent);
  }

  retrieveIntent(request: IntentRequest): IntentState {
    return this.toIntentState(this.findByClientSecret(request));
  }

  createToken({ key, card }: Forms['cardToken']): CardToken | { error: string } {
    isLiveKey(key);
    refuseUnless(card, 'No card was given');
    const error = this.cardProblem(card);
    if (error) return { error };

    const saved = this.saveCard(card);
    const id = `token_${randomUUID()}`;
    this.tokens.set(id, saved);
    return { id, card: saved };
  }

  /** Stores whether the card’s owner has confirmed the payment. */
  recordBankAnswer(challenge: string, isOwner: boolean): Intent {
    const intent = this.findByChallenge(challenge);
    intent.challenge = undefined;
    if (isOwner) {
      intent.status = 'succeeded';
    } else {
      intent.error = 'Your bank did not confirm the payment.';
    }
    return intent;
  }

  findByChallenge(challenge: string): Intent {
    const intent = [...this.intents.values()].find((one) => one.challenge === challenge);
    refuseUnless(challenge && intent, 'This request from the bank has expired');
    return intent;
  }

  private addIntent(fields: Omit<Intent, 'id' | 'clientSecret' | 'livemode' | 'startedAt'>): Intent {
    const id = `intent_${randomUUID()}`;
    const livemode = !this.world.testPayments;
    const intent = {
      id,
      clientSecret: `${id}_secret_${randomUUID()}`,
      livemode,
      startedAt: Date.now(),
      ...fields,
    };
    this.intents.set(id, intent);
    return intent;
  }

  private findByClientSecret({ key, clientSecret }: Pick<IntentRequest, 'key' | 'clientSecret'>): Intent {
    const livemode = isLiveKey(key);
    const intent = [...this.intents.values()].find((one) => one.clientSecret === clientSecret);
    refuseUnless(intent?.livemode === livemode, 'We can’t find this intent');
    return intent;
  }

  private cardProblem(card: CardDetails): string | undefined {
    if (card.number.endsWith(DECLINED_CARD)) return 'Your card was declined.';
    return hasExpired(card) ? EXPIRED_CARD_MESSAGE : undefined;
  }

  private toIntentState({ id, status, error, challenge }: Intent): IntentState {
    return { id, status, error, challenge };
  }
}

export const providerOf = areaState((world) => new CardProvider(world));

/** Whether a key is for real payments. Otherwise, it is the key for tests. */
function isLiveKey(key: string): boolean {
  const { live, test } = Environment.cardPayments;
  refuseUnless(
    [live.publishableKey, test.publishableKey].includes(key),
    'The provider does not know this key',
  );
  return key === live.publishableKey;
}

const bankPageTexts = {
  en: {
    title: 'Your bank',
    ask: (price: string) => `The local server stands in for your bank. Do you want to pay ${price}?`,
    yes: 'Yes, pay',
    thanks: 'Thank you. You can go back to the app.',
  },
  es: {
    title: 'Tu banco',
    ask: (price: string) => `El servidor local hace de tu banco. ¿Quieres pagar ${price}?`,
    yes: 'Sí, pagar',
    thanks: 'Gracias. Ya puedes volver a la app.',
  },
};

/** The provider’s paths. `onPaid` is called when a payment is confirmed, even if the app was closed meanwhile. */
export function providerPaths(world: World, onPaid: (payment: Intent) => void): Paths {
  const provider = providerOf(world);
  return {
    'POST /outside/cards/confirm': ({ body }) =>
      withBankPageUrl(provider.confirmIntent(parseForm('cardIntent', body)), world),
    'POST /outside/cards/retrieve': ({ body }) =>
      withBankPageUrl(provider.retrieveIntent(parseForm('cardIntent', body)), world),
    'POST /outside/cards/tokens': ({ body }) => provider.createToken(parseForm('cardToken', body)),
    'GET /outside/cards/bank/': ({ subpath, language }) => {
      const { payment } = provider.findByChallenge(subpath);
      const currency = payment?.currency.toUpperCase();
      const price = new Intl.NumberFormat(language, { style: 'currency', currency }).format(
        payment?.amount ?? 0,
      );
      const { title, ask, yes } = bankPageTexts[language];
      return new FileResponse('text/html', externalFormPage(title, ask(price), { yes, no: 'No' }, language));
    },
    'POST /outside/cards/bank/': ({ subpath, fields, language }) => {
      const payment = provider.recordBankAnswer(subpath, fields['answer'] === 'yes');
      if (payment.status === 'succeeded') {
        onPaid(payment);
      }
      const { title, thanks } = bankPageTexts[language];
      return new FileResponse('text/html', externalFormPage(title, thanks, {}, language));
    },
  };
}

/** Adds the address of the bank’s page on this server. */
function withBankPageUrl(state: IntentState, { origin }: World): IntentState {
  return { ...state, challenge: state.challenge && `${origin}/outside/cards/bank/${state.challenge}` };
}
