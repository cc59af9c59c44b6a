import type { CardDetails, CardToken, IntentRequest, IntentState } from '@common/card-provider';
import { Environment } from '@common/environment';
import type { Forms } from '@common/wire/wire';
import { randomUUID } from 'node:crypto';
import { FileResponse, refuseUnless, type Paths } from '../../handlers';
import { parseForm } from '../../shapes';
import { areaState, type World } from '../../world';
import { outsidePage } from './outside-page';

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
  begun: number;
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
const declined = '0002';
const withoutMoney = '9995';
const bankAsks = '3220';

const expired = 'Your card has expired.';

const hasExpired = ({ expMonth, expYear }: Pick<CardDetails, 'expMonth' | 'expYear'>) =>
  new Date(expYear, expMonth) < new Date();

/** Stands in for the provider of card payments. */
class CardProvider {
  private readonly intents = new Map<string, Intent>();
  private readonly cards = new Map<string, ProviderCard>();
  private readonly tokens = new Map<string, ProviderCard>();

  constructor(private readonly world: World) {}

  // These methods are called by the server.

  setup(userAccountId: number): Intent {
    return this.add({ userAccountId, status: 'requires_payment_method' });
  }

  /** Charges a card. The payment may have to wait until the card’s owner has confirmed it with the bank. */
  charge(userAccountId: number, cardId: string, payment: NonNullable<Intent['payment']>): Intent {
    const card = this.cards.get(cardId);
    refuseUnless(card, 'This card wasn’t saved. Please add it again.');
    refuseUnless(payment.amount > 0, 'There is nothing to pay');
    const intent = this.add({ userAccountId, card, payment, status: 'requires_confirmation' });
    const error = card.last4 === withoutMoney ? 'Your card has no funds.' : hasExpired(card) && expired;
    if (error) return Object.assign(intent, { status: 'requires_payment_method', error });
    return Object.assign(intent, { status: card.last4 === bankAsks ? 'requires_action' : 'succeeded' });
  }

  /** Creates a successful payment for testing. */
  simulate(userAccountId: number, payment: NonNullable<Intent['payment']>): Intent {
    refuseUnless(this.world.testPayments, 'Payments are real here');
    return this.add({ userAccountId, payment, status: 'succeeded' });
  }

  intent(id: string): Intent | undefined {
    return this.intents.get(id);
  }

  /**
   * Cancels a payment that is waiting for the bank. Returns the payment, which may also have succeeded already, or
   * undefined if it had failed.
   */
  giveUp(id: string): Intent | undefined {
    const intent = this.intents.get(id);
    if (intent?.status === 'requires_action') {
      const error = 'This was paid in another way.';
      Object.assign(intent, { status: 'requires_payment_method', challenge: undefined, error });
      return intent;
    }
    return intent?.status === 'succeeded' ? intent : undefined;
  }

  save(details: CardDetails): ProviderCard {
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

  takeToken(id: string): ProviderCard | undefined {
    const card = this.tokens.get(id);
    this.tokens.delete(id);
    return card;
  }

  // These methods are called by the app, which only knows the public key and the secret of one intent.

  confirm({ card, paymentMethodId, account, ...request }: IntentRequest): IntentState {
    const intent = this.find(request);
    if (intent.status === 'succeeded') return this.state(intent);
    if (intent.payment) {
      const fits = intent.card?.id === paymentMethodId && intent.payment.account === account;
      refuseUnless(fits, 'This payment was started with another card');
      if (intent.status === 'requires_action' && !intent.challenge) {
        Object.assign(intent, { challenge: randomUUID(), error: undefined });
      }
      return this.state(intent);
    }

    refuseUnless(card, 'No card was given');
    intent.error = this.fault(card);
    if (!intent.error) {
      Object.assign(intent, { card: this.save(card), status: 'succeeded' });
    }
    return this.state(intent);
  }

  retrieve(request: IntentRequest): IntentState {
    return this.state(this.find(request));
  }

  token({ key, card }: Forms['cardToken']): CardToken | { error: string } {
    modeOf(key);
    refuseUnless(card, 'No card was given');
    const error = this.fault(card);
    if (error) return { error };

    const saved = this.save(card);
    const id = `token_${randomUUID()}`;
    this.tokens.set(id, saved);
    return { id, card: saved };
  }

  /** Stores whether the card’s owner has confirmed the payment. */
  answerBank(challenge: string, isOwner: boolean): Intent {
    const intent = this.asked(challenge);
    intent.challenge = undefined;
    if (isOwner) {
      intent.status = 'succeeded';
    } else {
      intent.error = 'Your bank did not confirm the payment.';
    }
    return intent;
  }

  asked(challenge: string): Intent {
    const intent = [...this.intents.values()].find((one) => one.challenge === challenge);
    refuseUnless(challenge && intent, 'This request from the bank has expired');
    return intent;
  }

  private add(fields: Omit<Intent, 'id' | 'clientSecret' | 'livemode' | 'begun'>): Intent {
    const id = `intent_${randomUUID()}`;
    const livemode = !this.world.testPayments;
    const intent = {
      id,
      clientSecret: `${id}_secret_${randomUUID()}`,
      livemode,
      begun: Date.now(),
      ...fields,
    };
    this.intents.set(id, intent);
    return intent;
  }

  private find({ key, clientSecret }: Pick<IntentRequest, 'key' | 'clientSecret'>): Intent {
    const livemode = modeOf(key);
    const intent = [...this.intents.values()].find((one) => one.clientSecret === clientSecret);
    refuseUnless(intent?.livemode === livemode, 'We can’t find this intent');
    return intent;
  }

  private fault(card: CardDetails): string | undefined {
    if (card.number.endsWith(declined)) return 'Your card was declined.';
    return hasExpired(card) ? expired : undefined;
  }

  private state({ id, status, error, challenge }: Intent): IntentState {
    return { id, status, error, challenge };
  }
}

export const providerOf = areaState((world) => new CardProvider(world));

/** Whether a key is for real payments. Otherwise, it is the key for tests. */
function modeOf(key: string): boolean {
  const { live, test } = Environment.cardPayments;
  refuseUnless(
    [live.publishableKey, test.publishableKey].includes(key),
    'The provider does not know this key',
  );
  return key === live.publishableKey;
}

const bankPages = {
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
    'POST /outside/cards/confirm': ({ body }) => here(provider.confirm(parseForm('cardIntent', body)), world),
    'POST /outside/cards/retrieve': ({ body }) =>
      here(provider.retrieve(parseForm('cardIntent', body)), world),
    'POST /outside/cards/tokens': ({ body }) => provider.token(parseForm('cardToken', body)),
    'GET /outside/cards/bank/': ({ subpath, language }) => {
      const { payment } = provider.asked(subpath);
      const currency = payment?.currency.toUpperCase();
      const price = new Intl.NumberFormat(language, { style: 'currency', currency }).format(
        payment?.amount ?? 0,
      );
      const { title, ask, yes } = bankPages[language];
      return new FileResponse('text/html', outsidePage(title, ask(price), { yes, no: 'No' }, language));
    },
    'POST /outside/cards/bank/': ({ subpath, fields, language }) => {
      const payment = provider.answerBank(subpath, fields['answer'] === 'yes');
      if (payment.status === 'succeeded') {
        onPaid(payment);
      }
      const { title, thanks } = bankPages[language];
      return new FileResponse('text/html', outsidePage(title, thanks, {}, language));
    },
  };
}

/** Adds the address of the bank’s page on this server. */
function here(state: IntentState, { origin }: World): IntentState {
  return { ...state, challenge: state.challenge && `${origin}/outside/cards/bank/${state.challenge}` };
}
