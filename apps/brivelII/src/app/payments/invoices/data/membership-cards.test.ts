import { expect, it } from 'vitest';
import { cardsOf } from './membership-cards';

const season = { endTimestamp: 1_774_000_000_000 };
const bought = { titles: ['Adult', 'Gym'] };

it('shows the number and its end as the club wrote them', () => {
  expect(cardsOf({ number: 'A123', expiry: '31/03/2026' }, bought, season)).toEqual([
    { number: 'A123', expiry: '31/03/2026', endTimestamp: season.endTimestamp },
  ]);
});

it('takes the end of the season where the club gave none', () => {
  const [card] = cardsOf({ number: 'A123', expiry: '-1' }, undefined, season);
  expect(card).toMatchObject({ expiry: undefined, endTimestamp: season.endTimestamp });
});

it('has a card for each membership of who has no number, and one for who has neither', () => {
  expect(cardsOf({ number: '-1' }, bought).map(({ title }) => title)).toEqual(['Adult', 'Gym']);
  expect(cardsOf(undefined, {})).toHaveLength(1);
});

it('is valid for nobody who owes the membership or waits to be let in', () => {
  const owing = { hasMembership: false, notRequired: false };
  expect(cardsOf({ number: 'A123' }, owing, season)).toEqual([{ number: 'A123', missing: 'payment' }]);
  expect(cardsOf(undefined, undefined, season, true)).toEqual([{ missing: 'acceptance' }]);
});

it('is valid until no day for who has neither a number nor a membership', () => {
  expect(cardsOf(undefined, { hasMembership: false, notRequired: true }, season)).toEqual([{}]);
});
