/*
 * Feeds keys one by one through `addKeyToAmount`, starting from an empty amount, and compares only
 * the resulting digits, so the cases cover typing, deleting and pasting alike.
 */
import { describe, expect, it } from 'vitest';
import { addKeyToAmount, keysOfPastedText, type TypedAmount } from './typed-amount';

const type = (keys: string[], precision = 2) =>
  keys.reduce<TypedAmount>((till, key) => addKeyToAmount(till, key, precision), { digits: '' }).digits;

describe('typing an amount', () => {
  it.each([
    ['1250', '1250'],
    ['0050', '50'],
    ['12.5', '1250'],
    ['12,50', '1250'],
    ['12.509', '1250'],
    ['10.', '1000'],
    ['.5', '050'],
    ['1.2.5', '125'],
    ['1234567890123', '123456789012'],
  ])('converts the keys %s to %s', (typed, digits) => expect(type([...typed])).toBe(digits));

  it('removes the last digit', () => {
    const back = 'Backspace';
    expect(type([...'125', back])).toBe('12');
    // The decimal point has already turned 12 into 1200 and the 5 made it 1250, so Backspace puts
    // a zero back in place of the 5 instead of shortening the digits.
    expect(type([...'12.5', back])).toBe('1200');
    expect(type([...'12.55', back])).toBe('1250');
    expect(type([...'12.', back])).toBe('12');
  });

  it.each([
    ['125.5', '12550'],
    ['£1,250.00', '125000'],
    ['1.250,5 €', '125050'],
    ['1,250', '1250'],
  ])('converts the pasted text %s to %s', (text, digits) =>
    expect(type(keysOfPastedText(text, 2))).toBe(digits),
  );

  it('ignores the decimal point for a currency without smaller units', () =>
    expect(type([...'12.5'], 0)).toBe('125'));
});
