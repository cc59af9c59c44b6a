/*
 * Checks which members and teams a comment beginning with "@" names, and which text remains after
 * the name.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { findTaggedMembers } from './tagging';

const member = (firstName: string, lastName: string, teams: string) =>
  ({ firstName, lastName, teams }) as Contact;
const bo = member('Bo', 'Li', 'Committee');
const noor = member('Noor', 'Haddad', 'Women’s 2nds');
const mae = member('Maëlle', 'Kowalczyk', 'Women’s 2nds &amp; friends');
const team = { name: 'Women’s 2nds', members: [noor, mae] };

it.each([
  ['@', [bo, noor, mae], 0, ''],
  ['@bo', [bo], 0, ''],
  ['@Bo Li see you there', [bo], 0, 'see you there'],
  ['@maelle k', [mae], 0, ''],
  ['@womens 2', [noor, mae], 1, ''],
  ['@friends', [mae], 0, ''],
  ['@7pm', [], 0, ''],
])('finds the members named in "%s"', (text, found, teams, rest) => {
  const tagging = findTaggedMembers(text, [bo, noor, mae], [team]);
  expect(tagging).toEqual({ members: found, teams: teams ? [team] : [], remainingText: rest });
});
