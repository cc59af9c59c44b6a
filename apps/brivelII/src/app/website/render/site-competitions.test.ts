import { expect, it } from 'vitest';
import { identifierOf, partNameOf } from './site-competitions.service';

it.each(['County League', 'U12_cup', 'Ñandú – A/B', 'T20'])(
  'names the part of the competition “%s” in plain signs, and finds it again',
  (identifier) => {
    expect(partNameOf(identifier)).toMatch(/^[\w-]+$/);
    expect(identifierOf(partNameOf(identifier))).toBe(identifier);
  },
);
