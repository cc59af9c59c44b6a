import type { StripeCard, StripeCustomer } from '@common/wire/payments/checkout';
import { refuseUnless, type Session, type UntrustedId } from '../../handlers';
import { matchesId } from '../../record-access';
import { areaState, type World } from '../../world';
import { providerOf } from './provider';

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

  /** Adds a card and makes it the default. Adding it again changes nothing else. */
  addCard(card: {
    id: string;
    brand: string;
    last4: string;
    funding: string;
    expMonth: number;
    expYear: number;
  }) {
    const known = this.cards.find(({ stripeId }) => stripeId === card.id);
    const stripeCardId = known?.stripeCardId ?? this.world.nextId('stripeCard');
    if (!known) {
      this.cards.push({
        stripeCardId,
        cardType: card.brand,
        lastFourDigits: card.last4,
        description: card.funding,
        expiry: `${String(card.expMonth).padStart(2, '0')}/${card.expYear}`,
        defaultCard: false,
        stripeId: card.id,
        createdTimestamp: Date.now(),
      });
    }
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
    const newest = this.cards.at(-1);
    if (newest && !this.defaultCard) {
      this.makeDefault(newest.stripeCardId);
    }
  }

  private hasCard(id: UntrustedId | number): boolean {
    return this.cards.some(({ stripeCardId }) => matchesId(id, stripeCardId));
  }
}

/**
 * The wallets of all people. Cards that somebody adds with an emailed `link` are stored separately. In the demo, Noor
 * has a card.
 */
const walletsOf = areaState((world) => {
  const wallets = new Map<string, Wallet>();
  const noor = world.personNamed('Noor Haddad').userAccountId;
  return (userAccountId: number, link = '') => {
    const key = `${userAccountId} ${link}`;
    const known = wallets.get(key);
    if (known) return known;

    const wallet = new Wallet(world, userAccountId);
    wallets.set(key, wallet);
    const expYear = new Date().getFullYear() + 3;
    const card = { number: '4242424242424242', expMonth: 4, expYear, cvc: '' };
    if (userAccountId === noor && !link) {
      wallet.addCard(providerOf(world).saveCard(card));
    }
    return wallet;
  };
});

/** The person’s own cards. Somebody who came by a link sees none of the member’s cards, but can add one. */
export const ownWallet = ({ world, userId, pass, credential }: Session): Wallet =>
  walletsOf(world)(userId, pass && credential);

/** Another member’s cards. The club may only know and charge them once the member has opened the club. */
export function walletOfMember({ world, club }: Session, userAccountId: number): Wallet {
  const member = world.membership(club, userAccountId);
  refuseUnless(member, 'We can’t find this member');
  return member.detailsTypedByClub ? new Wallet(world, userAccountId) : walletsOf(world)(userAccountId);
}
