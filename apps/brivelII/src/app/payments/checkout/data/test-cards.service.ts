/*
 * Holds a fixed list of test cards and finds one by its full number or by its ending. Both lookups
 * search the same list that the service exposes, and return `undefined` if nothing fits.
 */
import { Service } from '@angular/core';

export interface TestCard {
  /** What this card is used to test. */
  name: string;
  card: {
    cardNumber: string;
    cardType: string;
    cardholderName: string;
    cvv: string;
    expiryMonth: number;
    expiryYear: number;
    postalCode: string;
    redactedCardNumber: string;
  };
}

const createTestCard = (cardNumber: string, cardholderName: string, name: string): TestCard => ({
  name,
  card: {
    cardNumber,
    cardholderName,
    cvv: '123',
    expiryMonth: 12,
    expiryYear: 24,
    cardType: '',
    postalCode: '',
    redactedCardNumber: '',
  },
});

/**
 * A lookup returns the first match, so the last four digits have to differ from card to card.
 */
const cards = [
  createTestCard('4000582600000094', 'Out of band', 'The bank asks in its own app'),
  createTestCard('4000582600000045', 'One time passcode', 'The bank asks for a code'),
  createTestCard('4000582600000102', 'Single select', 'The bank asks on every payment, with one choice'),
  createTestCard('4000582600000110', 'Multi select', 'The bank asks on every payment, with several choices'),
  createTestCard('4000000000003220', 'Web view', 'The bank asks on a page of its own, which then closes'),
  createTestCard('4000008400001629', 'Declined', 'The bank asks, and then declines the card'),
];

/** The payment provider's test cards. Each makes the bank ask in a different way. */
@Service()
export class TestCardsService {
  /**
   * Read-only just for the type checker: the lookups use this same array and hand out its objects,
   * so a changed card stays changed for everyone.
   */
  readonly cards: readonly TestCard[] = cards;

  getTestCard(cardNumber: string): TestCard | undefined {
    return cards.find(({ card }) => card.cardNumber === cardNumber);
  }

  getTestCardLastFour(digits: string): TestCard | undefined {
    if (!digits) return undefined;

    return cards.find(({ card: { cardNumber } }) => {
      const firstIndex = cardNumber.indexOf(digits);
      const lastPossibleIndex = cardNumber.length - digits.length;
      // For `0102`, both indexes are 12 in the number ending in 0102. The check against -1 matters
      // for input one digit longer than the card number, where both would be -1 and count as a
      // match.
      return firstIndex > -1 && firstIndex === lastPossibleIndex;
    });
  }
}
