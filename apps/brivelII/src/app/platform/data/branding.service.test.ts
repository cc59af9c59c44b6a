/*
 * Checks which CSS variables a branding leaves on the page's root element, then two helpers for a
 * club's logo. The colour cases share that element, so each one ends with an empty branding, which
 * has to remove the variables again.
 */
import { TestBed } from '@angular/core/testing';
import { isLogoShownOnTabs, stockLogoForSport } from '@common/branding';
import { HOCKEY } from '@common/sports';
import { expect, it } from 'vitest';
import { BrandingService } from './branding.service';

it.each([
  // A club's own text colour is used only if it is readable on the background.
  [
    { bgColor: '#0b234e', textColor: 'rgb(255, 206, 0)' },
    { first: '#0b234e', on: '#ffce00' },
  ],
  [
    { bgColor: '#a6a6a6', textColor: 'rgb(255, 255, 255)' },
    { first: '#a6a6a6', on: '' },
  ],
  [
    { bgColor: 'rgb(255, 248, 220)', textColor: '#ffffffff' },
    { first: '#fff8dc', on: '' },
  ],
  [
    { bgColor: 'red;--page:black', textColor: 'rgb(300, 0, 0)' },
    { first: '', on: '' },
  ],
])('sets the colours for %o', (branding, { first, on }) => {
  const service = TestBed.inject(BrandingService);
  const { style } = document.documentElement;

  // The quote in the path would end the CSS string early, so it has to arrive escaped.
  service.setBrandingDirectly(branding, '/media/ground".jpg');
  expect(style.getPropertyValue('--club-first')).toBe(first);
  expect(style.getPropertyValue('--on-first')).toBe(on);
  expect(style.getPropertyValue('--club-cover')).toBe('url("/media/ground\\".jpg")');

  service.setBrandingDirectly({}, '');
  // Ionic also sets variables on this element.
  expect(Array.from(style).filter((name) => !name.startsWith('--ion-'))).toEqual([]);
});

it('uses the defaults for missing fields of a branding', () => {
  expect(isLogoShownOnTabs({ logo: '/crest.png' })).toBe(true);
  // A rectangular logo stays off the tabs even though `dontShowLogoOnTabs` is false.
  expect(isLogoShownOnTabs({ logo: '/crest.png', dontShowLogoOnTabs: false, logoShape: 'rectangle' })).toBe(
    false,
  );
  // The sport's name goes in just before `Actual`.
  expect(stockLogoForSport('/brivel/brandGFX/greyLogoActual.png', HOCKEY)).toBe(
    '/brivel/brandGFX/greyLogoHockeyActual.png',
  );
});
