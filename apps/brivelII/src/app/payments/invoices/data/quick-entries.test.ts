import { expect, it } from 'vitest';
import { quickEntries, refusalOf } from './quick-entries';
import { reasonOf } from './refusals';

const all = new Set<number>([1000, 1001, 1020, 1040, 1042, 1043, 1080]);
const coach = { isManager: true, isAdministrator: false };
const administrator = { isManager: true, isAdministrator: true };

it.each([
  ['fine', 'charge', all, coach, undefined],
  ['fine', 'review', all, coach, 'fines-admin'],
  ['fine', 'review', all, administrator, undefined],
  ['fine', 'charge', new Set<number>(), administrator, 'fines-admin'],
  ['fine', 'charge', all, { isManager: false, isAdministrator: true }, 'product-user'],
  ['passes', 'charge', all, coach, 'product-user'],
  ['passes', 'charge', all, { isManager: false, isAdministrator: true }, undefined],
] as const)('%s: checks whether somebody can %s it', (kind, wish, products, rights, refusal) => {
  const entry = quickEntries.find((one) => one.kind === kind)!;
  expect(refusalOf(entry, wish, products, rights)).toBe(refusal);
});

it.each([
  ['product-user', { isManager: false }, 'user'],
  ['product-user', { isManager: true }, 'administrator'],
  ['fines-admin', { isManager: true }, 'manager'],
  ['fines-admin', { isManager: true, isSold: true }, 'review'],
] as const)('gives the reason for “%s” (%o)', (kind, { isManager, ...more }, reason) => {
  expect(reasonOf({ kind, title: '', ...more }, isManager)).toBe(reason);
});
