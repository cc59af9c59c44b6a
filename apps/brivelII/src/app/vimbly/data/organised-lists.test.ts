import { expect, it } from 'vitest';
import { dragged } from './organised-lists';

const lists = { team: ['a', 'b', 'c', 'd'], subs: ['e', 'f'] };
type Name = keyof typeof lists;

it.each<[string, [Name, number], [Name, number], string, string]>([
  ['one down its list', ['team', 0], ['team', 2], '', 'bcad ef'],
  ['one into the other list', ['team', 1], ['subs', 1], '', 'acd ebf'],
  ['one to the end of the other list', ['team', 3], ['subs', 2], '', 'abc efd'],
  ['several from both lists', ['team', 1], ['subs', 2], 'bde', 'ac fbde'],
  ['several up, dropped on one of them', ['team', 3], ['team', 1], 'bd', 'abdc ef'],
  ['only what isn’t chosen', ['team', 0], ['subs', 0], 'bd', 'bcd aef'],
])('moves %s', (_, [list, index], [to, place], chosen, expected) => {
  const moved = dragged(lists, { list, index }, { list: to, index: place }, (row) => chosen.includes(row));
  expect(`${moved.team.join('')} ${moved.subs.join('')}`).toBe(expected);
});
