/*
 * Checks which cards a member gets from their number, expiry date, membership check and season,
 * and when a card is marked as invalid.
 */
import { expect, it } from 'vitest';
import { createMembershipCards } from './membership-cards';

const season = { endTimestamp: 1_774_000_000_000 };
const bought = { titles: ['Adult', 'Gym'] };

it('shows the number and the expiry date as the club entered them', () => {
  // The card also has a season title, which is undefined here. It can be left out because toEqual
  // ignores undefined properties.
  expect(createMembershipCards({ number: 'A123', expiry: '31/03/2026' }, bought, season)).toEqual([
    { number: 'A123', expiry: '31/03/2026', endTimestamp: season.endTimestamp },
  ]);
});

it('uses the end of the season if there is no expiry date', () => {
  const [card] = createMembershipCards({ number: 'A123', expiry: '-1' }, undefined, season);
  expect(card).toMatchObject({ expiry: undefined, endTimestamp: season.endTimestamp });
});

it('shows a card for each membership if there is no number, and one card if there is neither', () => {
  // The number "-1" counts as missing, so the titles are used instead.
  expect(createMembershipCards({ number: '-1' }, bought).map(({ title }) => title)).toEqual(['Adult', 'Gym']);
  expect(createMembershipCards(undefined, {})).toHaveLength(1);
});

it('is invalid if the membership is unpaid, or the member isn’t accepted yet', () => {
  // Both flags have to be false for a membership to count as unpaid, and an entered expiry date
  // would still override this.
  const owing = { hasMembership: false, notRequired: false };
  expect(createMembershipCards({ number: 'A123' }, owing, season)).toEqual([
    { number: 'A123', missingRequirement: 'payment' },
  ]);
  expect(createMembershipCards(undefined, undefined, season, true)).toEqual([
    { missingRequirement: 'acceptance' },
  ]);
});

it('shows no expiry date if there is neither a number nor a membership', () => {
  // Without a number or titles, the function returns before it reads the season, so even the given
  // end date is left out.
  expect(createMembershipCards(undefined, { hasMembership: false, notRequired: true }, season)).toEqual([{}]);
});
