/*
 * Calls the service and then reads the title, meta tags and canonical link back from the real
 * document head.
 */
import { TestBed } from '@angular/core/testing';
import { Environment } from '@common/environment';
import { expect, it } from 'vitest';
import { SeoService } from './seo.service';

it('sets the title, the tags for shared links and the canonical address', () => {
  const seo = TestBed.inject(SeoService);
  const content = (name: string) => document.head.querySelector(`meta[${name}]`)?.getAttribute('content');
  const canonical = () => document.head.querySelector('link[rel=canonical]')?.getAttribute('href');

  // "/somewhere" contains no "https", so og:url becomes the web host plus the router's address,
  // which is "/" before any navigation.
  seo.setAllFrom('Check In', 'Who is here', 'a.png', '/somewhere');
  seo.setDescription('Who was here');
  expect(document.title).toBe(`Check In | ${Environment.siteTitle}`);
  expect(content('name=description')).toBe('Who was here');
  expect(content('property="og:url"')).toBe(`${Environment.webHost}/`);

  seo.createLinkForCanonicalURL('/news/7?from=mail');
  expect(canonical()).toBe('/news/7');
  // The path equals the current one, so the old link is removed and none is added.
  seo.createLinkForCanonicalURL(location.pathname);
  expect(canonical()).toBeUndefined();
});
