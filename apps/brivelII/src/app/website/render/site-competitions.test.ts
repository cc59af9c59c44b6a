import { expect, it } from 'vitest';
import { identifierOf, partNameOf } from './site-competitions.service';

it.each(['County League', 'U12_cup', 'Ñandú – A/B', 'T20'])(
  'encodes the competition “%s” in the name of a part, and decodes it again',
  (identifier) => {
    expect(partNameOf(identifier)).toMatch(/^[\w-]+$/);
    expect(identifierOf(partNameOf(identifier))).toBe(identifier);
  },
);
