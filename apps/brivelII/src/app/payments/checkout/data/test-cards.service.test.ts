import { expect, it } from 'vitest';
import { TestCardsService } from './test-cards.service';

it('finds a test card by its number, or by its last digits', () => {
  const service = new TestCardsService();
  expect(service.getTestCard('4000582600000045')?.card.cardholderName).toBe('One time passcode');
  expect(service.getTestCard('4000')).toBeUndefined();
  expect(service.getTestCardLastFour('0102')?.card.cardholderName).toBe('Single select');
  // These digits are in every card number, but not at its end.
  expect(service.getTestCardLastFour('0')).toBeUndefined();
  expect(service.getTestCardLastFour('')).toBeUndefined();
});
