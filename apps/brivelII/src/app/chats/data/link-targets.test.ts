/*
 * Checks that quotes and angle brackets in a link's text become HTML entities.
 */
import { internalLink } from '@app/shared/data/app-links';
import { expect, it } from 'vitest';

it('escapes the text of a link', () => {
  expect(internalLink('join:team:7', 'U12 "A" <b>')).toBe(
    '<a class="internalLink" data-link="join:team:7">U12 &quot;A&quot; &lt;b&gt;</a>',
  );
});
