import { expect, it } from 'vitest';
import { findFirstLink } from './link-data';

it.each([
  ['Look (https://pitches.example/winter?a=1&b=2).', 'https://pitches.example/winter?a=1&b=2'],
  ['mail tea@www.example or see www.tea.example!', 'https://www.tea.example'],
  ['HTTP://Tea.example/ and https://late.example', 'HTTP://Tea.example/'],
  ['tea.example, or www. nothing', undefined],
])('finds the address of the page in "%s"', (text, address) => {
  expect(findFirstLink(text)).toBe(address);
});
