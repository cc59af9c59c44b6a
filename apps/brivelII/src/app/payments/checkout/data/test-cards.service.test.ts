import { expect, it } from 'vitest';
import { TestCardsService } from './test-cards.service';

it('finds a test card by its number, or by the digits that a list shows of it', () => {
  const service = new TestCardsService();
  expect(service.getTestCard('4000582600000045')?.card.cardholderName).toBe('One time passcode');
  expect(service.getTestCard('4000')).toBeUndefined();
  expect(service.getTestCardLastFour('0102')?.card.cardholderName).toBe('Single select');
  // They stand in the middle of each.
  expect(service.getTestCardLastFour('0')).toBeUndefined();
  expect(service.getTestCardLastFour('')).toBeUndefined();
});
