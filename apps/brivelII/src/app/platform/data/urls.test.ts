/*
 * Tables of addresses fix what the three functions accept and return. `inAppPath()` and
 * `toLinkUrl()` give undefined for an address they refuse, while `toSafeImageUrl()` is checked for
 * which pictures go through the proxy.
 */
import { Environment } from '@common/environment';
import { expect, it } from 'vitest';
import { inAppPath, toLinkUrl, toSafeImageUrl } from './urls';

// Browsers read a backslash in a web address as a slash and drop tabs, so `/\` and `/`, tab, `/`
// would both begin another host, just like `//`.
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
])('opens "%s" in the app: %s', (address, followed) => {
  expect(inAppPath(address)).toBe(followed ? address : undefined);
});

it.each([
  ['club.org/fees', 'https://club.org/fees'],
  [' http://club.org ', 'http://club.org/'],
  ['club.org:8080/x', 'https://club.org:8080/x'],
  ['jo@club.org', 'mailto:jo@club.org'],
  ['tel:+441234', 'tel:+441234'],
  ['#whoTrainsWhen', '#whoTrainsWhen'],
  ['javascript:alert(1)', undefined],
  ['data:text/html,x', undefined],
  ['two words.org', undefined],
  ['club', undefined],
  ['', undefined],
])('turns the typed link %j into %j', (typed, address) => expect(toLinkUrl(typed)).toBe(address));

it('loads pictures of other sites through the server, and the club’s own directly', () => {
  const own = `${Environment.mediaStorage}/team.png`;
  expect(toSafeImageUrl(own)).toBe(own);
  expect(toSafeImageUrl('data:image/png;base64,AA')).toBe('data:image/png;base64,AA');
  const proxy = `${Environment.webHost}/brivel/proxy/imgProxy.jsp?imgURL=`;
  // The `&` must be encoded, or it would end the `imgURL` parameter and `c` would become a
  // parameter of the proxy.
  expect(toSafeImageUrl('https://i.example/a.png?b&c')).toBe(`${proxy}https://i.example/a.png?b%26c`);
});
