import type { StripeCard, StripeCustomer } from '@common/wire/payments/checkout';
import { areaState } from '../../area-state';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { matchesId } from '../../record-access';
import type { World } from '../../world';
import { type ProviderCard, providerOf } from './provider';

/** The cards of one person. */
export class Wallet {
  cards: StripeCard[] = [];
  readonly customer: StripeCustomer;

  constructor(
    private readonly world: World,
    readonly userAccountId: number,
  ) {
    this.customer = { stripeCustomerId: `customer_${userAccountId}` };
  }

  get defaultCard(): StripeCard | undefined {
    return this.cards.find(({ defaultCard }) => defaultCard);
  }

  /** Adds a card, unless it is already there, and makes it the default. */
  addCard(card: ProviderCard): void {
    const existingCard = this.cards.find(({ stripeId }) => stripeId === card.id);
    if (existingCard) {
      this.makeDefault(existingCard.stripeCardId);
      return;
    }

    const stripeCardId = this.world.nextId('stripeCard');
    const expiryMonth = String(card.expMonth).padStart(2, '0');
    this.cards.push({
      stripeCardId,
      cardType: card.brand,
      lastFourDigits: card.last4,
      description: card.funding,
      expiry: `${expiryMonth}/${card.expYear}`,
      defaultCard: false,
      stripeId: card.id,
      createdTimestamp: Date.now(),
    });
    this.makeDefault(stripeCardId);
  }

  makeDefault(stripeCardId: UntrustedId | number): void {
    refuseUnless(this.hasCard(stripeCardId), 'We can’t find this card');
    this.cards = this.cards.map((card) => ({
      ...card,
      defaultCard: matchesId(stripeCardId, card.stripeCardId),
    }));
  }

  /** Deletes a card. If it was the default, the newest remaining card replaces it. */
  removeCard(stripeCardId: UntrustedId): void {
    refuseUnless(this.hasCard(stripeCardId), 'We can’t find this card');
    this.cards = this.cards.filter((card) => !matchesId(stripeCardId, card.stripeCardId));
    const newestCard = this.cards.at(-1);
    if (newestCard && !this.defaultCard) {
      this.makeDefault(newestCard.stripeCardId);
    }
  }

  private hasCard(cardId: UntrustedId | number): boolean {
    return this.cards.some(({ stripeCardId }) => matchesId(cardId, stripeCardId));
  }
}

/**
 * The cards of each person. A card that was added on a page from an emailed `link` is only stored for this link,
 * because the reader of the email may not be the member.
 */
const walletsOf = areaState((world) => {
  const wallets = new Map<string, Wallet>();
  const noorsId = world.personNamed('Noor Haddad').userAccountId;

  return (userAccountId: number, link = ''): Wallet => {
    const key = `${userAccountId} ${link}`;
    const existingWallet = wallets.get(key);
    if (existingWallet) return existingWallet;

    const wallet = new Wallet(world, userAccountId);
    wallets.set(key, wallet);
    if (userAccountId === noorsId && !link) {
      const expYear = new Date().getFullYear() + 3;
      const card = { number: '4242424242424242', expMonth: 4, expYear, cvc: '' };
      wallet.addCard(providerOf(world).saveCard(card));
    }
    return wallet;
  };
});

/** The signed-in person’s cards. The reader of an emailed link only gets the cards that were added with this link. */
export function ownWallet({ world, userId, pass, credential }: Session): Wallet {
  return pass ? walletsOf(world)(userId, credential) : walletsOf(world)(userId);
}

/**
 * Another member’s cards. Members who have never opened the club get an empty wallet, because the club may not use
 * their cards.
 */
export function walletOfMember({ world, club }: Session, userAccountId: number): Wallet {
  const member = world.membership(club, userAccountId);
  refuseUnless(member, 'We can’t find this member');
  const hasOpenedClub = !member.detailsTypedByClub;
  return hasOpenedClub ? walletsOf(world)(userAccountId) : new Wallet(world, userAccountId);
}
