/*
 * Checks that encoding is reversible: even the underscore of "U12_cup" is escaped, as
 * "U12_005fcup", so decoding can't misread it.
 */
import { expect, it } from 'vitest';
import { decodePartName, encodePartName } from './site-competitions.service';

it.each(['County League', 'U12_cup', 'Ñandú – A/B', 'T20'])(
  'encodes the competition “%s” in the name of a part, and decodes it again',
  (identifier) => {
    expect(encodePartName(identifier)).toMatch(/^[\w-]+$/);
    expect(decodePartName(encodePartName(identifier))).toBe(identifier);
  },
);
