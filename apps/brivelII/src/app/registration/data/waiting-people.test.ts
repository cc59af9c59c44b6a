/*
 * Checks when a family counts as accepted, for a parent who is already accepted and has one child
 * or none.
 */
import type { Contact } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import { isFamilyAccepted } from './waiting-people';

/**
 * The outer key 5 matches the parent's `addressBookId`, and the inner key 2 is the child's
 * `userAccountId`.
 */
const parent = {
  userAccountId: 1,
  addressBookId: 5,
  address: { acceptedById: 9 },
  dependants: { 5: { 2: { guardian: true } } },
} as unknown as CurrentUser;
const child = (waitingData: object) => ({ userAccountId: 2, address: { waitingData } }) as unknown as Contact;

// An empty list and undefined differ: undefined gives false, unless there are no children to wait
// for.
it.each<[string, CurrentUser, Contact[] | undefined, boolean]>([
  ['a parent whose child waits', parent, [child({})], false],
  ['a parent whose child was declined', parent, [child({ declinedById: 9 })], true],
  ['a parent of whom nobody waits', parent, [], true],
  ['a parent whose people are not known yet', parent, undefined, false],
  ['who has no children', { ...parent, dependants: {} }, undefined, true],
])('%s', (_, user, waiting, isIn) => expect(isFamilyAccepted(user, waiting)).toBe(isIn));
