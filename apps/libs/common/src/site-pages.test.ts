import { expect, it } from 'vitest';
import { siteColours } from './site-pages';
import type { ClubRecord } from './wire/session';

it.each([
  ['#0b234e', '#ffce00', '--on-first: #ffce00'],
  // White on yellow is hard to read, so the style sheet uses black.
  ['#ffe600', '#ffffff', undefined],
])('writes on %s in %s if visitors can read that', (primary, primaryContrast, text) => {
  const own = { primary, primaryContrast, secondary: '#003366' };
  const club = { branding: {}, sitesData: { siteColours: own } } as ClubRecord;
  expect(/--on-first: [^ ;]+/.exec(siteColours(club).rule)?.[0]).toBe(text);
});

it('uses the club’s text colour if its website has no colours', () => {
  const club = { branding: { bgColor: '#0b234e', textColor: '#ffce00' } } as ClubRecord;
  expect(siteColours(club).rule).toContain('--on-first: #ffce00');
});
