/*
 * Checks how features are divided by status and ordered, and which picture is shown for each.
 */
import { HOUR_MS } from '@common/time';
import type { WebsiteFeature } from '@common/wire/website';
import { expect, it } from 'vitest';
import { featureImageUrl, featuresWithStatus } from './featured';

const now = Date.now();
/**
 * The value -1 means that a time isn't set, so without changes this is a feature that was only
 * requested.
 */
const feature = (title: string, changed: Partial<WebsiteFeature> = {}) =>
  ({ title, requested: now, activated: -1, denied: -1, expiry: -1, ...changed }) as WebsiteFeature;

it('distinguishes live, requested, expired, rejected and permanent features', () => {
  // Listed out of order on purpose: "second" comes before "first", and index 1 before index 0, so
  // the test fails without sorting. "standing below" is also activated, but its order index makes
  // it a default feature, not a live one.
  const features = [
    feature('asked'),
    feature('second', { activated: now, expiry: now + HOUR_MS }),
    feature('first', { activated: now - HOUR_MS, expiry: now + HOUR_MS }),
    feature('over', { activated: now - HOUR_MS, expiry: now - 1 }),
    feature('refused', { denied: now }),
    feature('standing below', { defaultOrderIndex: 1, activated: now }),
    feature('standing', { defaultOrderIndex: 0 }),
  ];
  const titles = (state: Parameters<typeof featuresWithStatus>[0]) =>
    featuresWithStatus(state, features).map(({ title }) => title);
  expect(titles('live')).toEqual(['first', 'second']);
  expect(titles('requested')).toEqual(['asked']);
  expect(titles('expired')).toEqual(['over']);
  expect(titles('denied')).toEqual(['refused']);
  expect(titles('default')).toEqual(['standing', 'standing below']);
});

it('shows the current picture of the page, or else the default picture of the website', () => {
  const asked = { imageUrl: 'then.png' };
  // A page that was found takes precedence even if its picture is blank or "null": `then.png` is
  // skipped, and the website's default is used. The stored picture only counts without a page.
  expect(featureImageUrl(asked, { bannerImageUrl: 'now.png' }, 'site.png')).toBe('now.png');
  expect(featureImageUrl(asked, { bannerImageUrl: '' }, 'site.png')).toBe('site.png');
  expect(featureImageUrl(asked, { bannerImageUrl: 'null' }, 'site.png')).toBe('site.png');
  expect(featureImageUrl(asked, undefined, 'site.png')).toBe('then.png');
  expect(featureImageUrl({ ...asked, overideImageUrl: 'match.png' }, undefined, undefined)).toBe('match.png');
});
