import type { CardDetails, CardToken, IntentRequest, IntentState } from '@common/card-provider';
import { Environment } from '@common/environment';
import type { Forms } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { areaState } from '../../area-state';
import { FileResponse, refuseUnless, type Paths } from '../../handlers';
import { parseForm } from '../../shapes';
import type { World } from '../../world';
import { createExternalFormPage } from './outside-page';

export interface ProviderCard {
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
  payment?: CardPayment;
  /** The id of the page on which the bank asks the card’s owner to confirm the payment. */
  challenge?: string;
}

export interface CardPayment {
  amount: number;
  currency: string;
  /** The id of the account that receives the money. */
  account: string;
}

/** Test cards with these last digits fail or ask for confirmation. All others work. */
const DECLINED_CARD = '0002';
const CARD_WITHOUT_FUNDS = '9995';
const CARD_TO_CONFIRM = '3220';

const EXPIRED_CARD_MESSAGE = 'Your card has expired.';

const hasExpired = ({ expMonth, expYear }: Pick<CardDetails, 'expMonth' | 'expYear'>) =>
  new Date(expYear, expMonth) < new Date();

/** Imitates the provider of card payments. */
class CardProvider {
  private readonly intents = new Map<string, Intent>();
  private readonly cards = new Map<string, ProviderCard>();
  private readonly tokens = new Map<string, ProviderCard>();

  constructor(private readonly world: World) {}

  // The server calls the following methods.

  startCardSetup(userAccountId: number): Intent {
    return this.addIntent({ userAccountId, status: 'requires_payment_method' });
  }

  /** Charges a card. For some cards, the owner first has to confirm the payment with their bank. */
  chargeCard(userAccountId: number, cardId: string, payment: CardPayment): Intent {
    const card = this.cards.get(cardId);
    refuseUnless(card, 'This card wasn’t saved. Please add it again.');
    refuseUnless(payment.amount > 0, 'There is nothing to pay');
    const intent = this.addIntent({ userAccountId, card, payment, status: 'requires_confirmation' });
    if (card.last4 === CARD_WITHOUT_FUNDS) {
      intent.status = 'requires_payment_method';
      intent.error = 'Your card has no funds.';
    } else if (hasExpired(card)) {
      intent.status = 'requires_payment_method';
      intent.error = EXPIRED_CARD_MESSAGE;
    } else if (card.last4 === CARD_TO_CONFIRM) {
      intent.status = 'requires_action';
    } else {
      intent.status = 'succeeded';
    }
    return intent;
  }

  /** Creates a successful payment for testing. */
  createTestPayment(userAccountId: number, payment: CardPayment): Intent {
    refuseUnless(this.world.testPayments, 'This server only takes real payments');
    return this.addIntent({ userAccountId, payment, status: 'succeeded' });
  }

  findIntent(id: string): Intent | undefined {
    return this.intents.get(id);
  }

  /**
   * Cancels a payment that hasn’t been confirmed yet, and returns it. If it has already succeeded, it is only returned.
   * If it has failed, returns undefined.
   */
  cancelPayment(id: string): Intent | undefined {
    const payment = this.intents.get(id);
    const hasSucceeded = payment?.status === 'succeeded';
    if (hasSucceeded) return payment;

    const waitsForConfirmation = payment?.status === 'requires_action';
    if (!waitsForConfirmation) return undefined;

    payment.status = 'requires_payment_method';
    payment.challenge = undefined;
    payment.error = 'This was paid in another way.';
    return payment;
  }

  saveCard({ number, expMonth, expYear }: CardDetails): ProviderCard {
    const digits = number.replace(/\D/g, '');
    const card = {
      id: `card_${randomUUID()}`,
      brand: cardBrandOf(digits),
      last4: digits.slice(-4),
      funding: 'debit',
      expMonth,
      expYear,
    };
    this.cards.set(card.id, card);
    return card;
  }

  /** Returns the card for a token and deletes the token, so that it can only be used once. */
  redeemToken(id: string): ProviderCard | undefined {
    const card = this.tokens.get(id);
    this.tokens.delete(id);
    return card;
  }

  // The app calls the following methods. It only knows the provider’s public key and the secret of one payment or card.

  /** Saves a card, or starts the bank’s confirmation of a payment. */
  confirmIntent({ card, paymentMethodId, account, ...request }: IntentRequest): IntentState {
    const intent = this.findByClientSecret(request);
    if (intent.status === 'succeeded') return this.toIntentState(intent);

    if (intent.payment) {
      const isSamePayment = intent.card?.id === paymentMethodId && intent.payment.account === account;
      refuseUnless(isSamePayment, 'This payment was started with another card');
      this.createBankPage(intent);
    } else {
      refuseUnless(card, 'No card was given');
      this.saveCardOfIntent(intent, card);
    }
    return this.toIntentState(intent);
  }

  /** Creates the bank’s page on which the card’s owner can confirm a payment, unless there is one already. */
  private createBankPage(payment: Intent): void {
    const needsConfirmation = payment.status === 'requires_action';
    if (needsConfirmation && !payment.challenge) {
      const bankPageId = randomUUID();
      payment.challenge = bankPageId;
      payment.error = undefined;
    }
  }

  private saveCardOfIntent(intent: Intent, card: CardDetails): void {
    intent.error = this.findCardProblem(card);
    if (!intent.error) {
      intent.card = this.saveCard(card);
      intent.status = 'succeeded';
    }
  }

  retrieveIntent(request: IntentRequest): IntentState {
    return this.toIntentState(this.findByClientSecret(request));
  }

  /** Saves a card, and returns a token with which the server can use it. */
  createToken({ key, card }: Forms['cardToken']): CardToken | { error: string } {
    refuseUnknownKey(key);
    refuseUnless(card, 'No card was given');
    const error = this.findCardProblem(card);
    if (error) return { error };

    const savedCard = this.saveCard(card);
    const id = `token_${randomUUID()}`;
    this.tokens.set(id, savedCard);
    return { id, card: savedCard };
  }

  /** Stores whether the card’s owner has confirmed the payment. */
  recordBankAnswer(challenge: string, isConfirmed: boolean): Intent {
    const intent = this.findByChallenge(challenge);
    intent.challenge = undefined;
    if (isConfirmed) {
      intent.status = 'succeeded';
    } else {
      intent.error = 'Your bank did not confirm the payment.';
    }
    return intent;
  }

  findByChallenge(challenge: string): Intent {
    const intent = [...this.intents.values()].find((other) => other.challenge === challenge);
    refuseUnless(challenge && intent, 'This request from the bank has expired');
    return intent;
  }

  private addIntent(fields: Omit<Intent, 'id' | 'clientSecret' | 'livemode' | 'startedAt'>): Intent {
    const id = `intent_${randomUUID()}`;
    const intent = {
      id,
      clientSecret: `${id}_secret_${randomUUID()}`,
      livemode: !this.world.testPayments,
      startedAt: Date.now(),
      ...fields,
    };
    this.intents.set(id, intent);
    return intent;
  }

  private findByClientSecret({ key, clientSecret }: Pick<IntentRequest, 'key' | 'clientSecret'>): Intent {
    refuseUnknownKey(key);
    const intent = [...this.intents.values()].find((other) => other.clientSecret === clientSecret);
    refuseUnless(intent?.livemode === isLiveKey(key), 'We can’t find this intent');
    return intent;
  }

  private findCardProblem(card: CardDetails): string | undefined {
    if (card.number.endsWith(DECLINED_CARD)) return 'Your card was declined.';
    return hasExpired(card) ? EXPIRED_CARD_MESSAGE : undefined;
  }

  /** Selects the fields that the app may see. */
  private toIntentState({ id, status, error, challenge }: Intent): IntentState {
    return { id, status, error, challenge };
  }
}

export const providerOf = areaState((world) => new CardProvider(world));

function cardBrandOf(cardNumber: string): string {
  const brandsByFirstDigit: Record<string, string> = { 3: 'Amex', 4: 'Visa', 5: 'Mastercard' };
  return brandsByFirstDigit[cardNumber.charAt(0)] ?? 'Card';
}

/** Whether a key is for real payments, and not for tests. */
const isLiveKey = (key: string): boolean => key === Environment.cardPayments.live.publishableKey;

function refuseUnknownKey(key: string): void {
  const isTestKey = key === Environment.cardPayments.test.publishableKey;
  refuseUnless(isLiveKey(key) || isTestKey, 'The provider does not know this key');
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

/** The paths of the payment provider. `onPaid` is called when somebody confirms a payment. */
export function providerPaths(world: World, onPaid: (payment: Intent) => void): Paths {
  const provider = providerOf(world);
  return {
    'POST /outside/cards/confirm': ({ body }) => {
      const state = provider.confirmIntent(parseForm('cardIntent', body));
      return withBankPageUrl(state, world);
    },
    'POST /outside/cards/retrieve': ({ body }) => {
      const state = provider.retrieveIntent(parseForm('cardIntent', body));
      return withBankPageUrl(state, world);
    },
    'POST /outside/cards/tokens': ({ body }) => provider.createToken(parseForm('cardToken', body)),
    'GET /outside/cards/bank/': ({ subpath: challenge, language }) => {
      const { payment } = provider.findByChallenge(challenge);
      const currency = payment?.currency.toUpperCase();
      const priceFormat = new Intl.NumberFormat(language, { style: 'currency', currency });
      const price = priceFormat.format(payment?.amount ?? 0);
      const { title, ask, yes } = bankPageTexts[language];
      const page = createExternalFormPage(title, ask(price), { yes, no: 'No' }, language);
      return new FileResponse('text/html', page);
    },
    'POST /outside/cards/bank/': ({ subpath: challenge, fields, language }) => {
      const isConfirmed = fields['answer'] === 'yes';
      const payment = provider.recordBankAnswer(challenge, isConfirmed);
      if (payment.status === 'succeeded') {
        onPaid(payment);
      }
      const { title, thanks } = bankPageTexts[language];
      return new FileResponse('text/html', createExternalFormPage(title, thanks, {}, language));
    },
  };
}

/** If the card’s owner has to confirm a payment, replaces the id of the bank’s page with its address. */
function withBankPageUrl(state: IntentState, { origin }: World): IntentState {
  if (!state.challenge) return state;
  return { ...state, challenge: `${origin}/outside/cards/bank/${state.challenge}` };
}
