/*
 * Checks findHelpers() with one small club, changing who asks, which teams their family has and
 * who else is a member. Each row lists the expected helpers in order.
 */
import type { AddressLabel, Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { findHelpers } from './helpers';

const TEAM = 5;
/**
 * Coach and player differ only in `isManager`, so this flag alone decides whether somebody counts
 * as a coach of the team.
 */
const placeIn = (contactLabelId: number, isManager: boolean) =>
  ({ contactLabelId, deletedTimestamp: -1, clubRole: { isManager } }) as unknown as AddressLabel;
const member = (userAccountId: number, more: Partial<Contact> = {}) =>
  ({ userAccountId, address: {}, addressLabels: [], ...more }) as unknown as Contact;

const founder = member(1, { voucherAdministrator: true });
const coach = member(2, { addressLabels: [placeIn(TEAM, true)] });
const player = member(3, { addressLabels: [placeIn(TEAM, false)] });
const treasurer = member(4, { address: { clubAccesses: { roleRef: 'treasurer' } } as Contact['address'] });
const everybody = [founder, coach, player, treasurer];

// For the only coach, TEAM is among the teams they manage, so no coached team remains and "coach"
// is left out. The founder is removed from the members as the person asking, so alone in a club
// they only get "support".
it.each([
  {
    who: 'a player',
    user: player,
    teamIds: [TEAM],
    members: everybody,
    helpers: ['coach', 'administrator', 'support'],
  },
  {
    who: 'a member without a team',
    user: player,
    teamIds: [],
    members: everybody,
    helpers: ['administrator', 'support'],
  },
  {
    who: 'the only coach of a team',
    user: coach,
    teamIds: [TEAM],
    members: everybody,
    helpers: ['administrator', 'support'],
  },
  {
    who: 'an administrator beside a treasurer',
    user: founder,
    teamIds: [],
    members: everybody,
    helpers: ['administrator', 'support'],
  },
  {
    who: 'the founder of a club without other members',
    user: founder,
    teamIds: [],
    members: [founder],
    helpers: ['support'],
  },
])('names people who can help $who', ({ user, teamIds, members, helpers }) => {
  expect(findHelpers(user, teamIds, members)).toEqual(helpers);
});
