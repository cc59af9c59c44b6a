/*
 * Runs refusalReason and explanationKey through tables of cases, where the last value of each row
 * is the expected answer.
 */
import { expect, it } from 'vitest';
import { quickLinks, refusalReason } from './quick-entries';
import { explanationKey } from './refusals';

const all = new Set<number>([1000, 1001, 1020, 1040, 1042, 1043, 1080]);
const coach = { isManager: true, isAdministrator: false };
const administrator = { isManager: true, isAdministrator: true };

// A coach who reviews fines gets the same refusal as an administrator whose club sells none. Fines
// look only at isManager and passes only at isAdministrator, so an administrator who manages no
// team is refused fines but can charge for passes.
it.each([
  ['fine', 'charge', all, coach, undefined],
  ['fine', 'review', all, coach, 'fines-admin'],
  ['fine', 'review', all, administrator, undefined],
  ['fine', 'charge', new Set<number>(), administrator, 'fines-admin'],
  ['fine', 'charge', all, { isManager: false, isAdministrator: true }, 'product-user'],
  ['passes', 'charge', all, coach, 'product-user'],
  ['passes', 'charge', all, { isManager: false, isAdministrator: true }, undefined],
] as const)('%s: checks whether somebody can %s it', (kind, wish, products, rights, refusal) => {
  const entry = quickLinks.find((one) => one.kind === kind)!;
  expect(refusalReason(entry, wish, products, rights)).toBe(refusal);
});

// No case has a product, so the answer is never 'missing'. Somebody who isn't a manager gets
// 'user' even with canReviewOwnTeams, because that check comes first.
it.each([
  ['product-user', { isManager: false }, 'user'],
  ['product-user', { isManager: true }, 'administrator'],
  ['product-user', { isManager: true, canReviewOwnTeams: true }, 'review'],
  ['product-user', { isManager: false, canReviewOwnTeams: true }, 'user'],
  ['fines-admin', { isManager: true }, 'manager'],
  ['fines-admin', { isManager: true, canReviewOwnTeams: true }, 'review'],
] as const)('gives the reason for “%s” (%o)', (kind, { isManager, ...more }, reason) => {
  expect(explanationKey({ kind, title: '', ...more }, isManager)).toBe(reason);
});
