import { expect, it } from 'vitest';
import { internalLink, webAddressOf } from './link-targets';

it.each([
  ['club.org/fees', 'https://club.org/fees'],
  [' http://club.org ', 'http://club.org/'],
  ['club.org:8080/x', 'https://club.org:8080/x'],
  ['javascript:alert(1)', undefined],
  ['data:text/html,x', undefined],
  ['two words.org', undefined],
  ['club', undefined],
  ['', undefined],
])('reads the address %j', (typed, address) => expect(webAddressOf(typed)).toBe(address));

it('keeps what people wrote out of the markup of a link', () => {
  expect(internalLink('join:team:7', 'U12 "A" <b>')).toBe(
    '<a class="internalLink" data-link="join:team:7">U12 &quot;A&quot; &lt;b&gt;</a>',
  );
});
