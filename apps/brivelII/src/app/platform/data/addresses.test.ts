import { expect, it } from 'vitest';
import { inAppPath } from './addresses';

it.each([
  ['/app/events/open/7?day=1#top', true],
  ['/app/website?page=https://club.example', true],
  ['', false],
  ['app/events', false],
  ['//evil.example', false],
  ['/\\evil.example', false],
  ['/app\\..\\evil', false],
  ['/\t/evil.example', false],
  ['https://evil.example', false],
  ['/https://evil.example', false],
  ['javascript:alert(1)', false],
])('follows "%s": %s', (address, followed) => {
  expect(inAppPath(address)).toBe(followed ? address : undefined);
});
