import { expect, it } from 'vitest';
import { internalLink } from './link-targets';

it('escapes the text of a link', () => {
  expect(internalLink('join:team:7', 'U12 "A" <b>')).toBe(
    '<a class="internalLink" data-link="join:team:7">U12 &quot;A&quot; &lt;b&gt;</a>',
  );
});
