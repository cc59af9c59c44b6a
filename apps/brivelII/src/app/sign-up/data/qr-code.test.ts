/*
 * Runs the browser detection on sample user agents, each with its two expected flags.
 */
import { expect, it } from 'vitest';
import { detectMicrosoftBrowser } from './qr-code';

// Only `Edg/` yields a version, so `Edge/17.17134` counts as 0, below 79.
it.each([
  ['Chrome/131.0 Safari/537.36 Edg/85.0.564', true, false],
  ['Chrome/64.0 Safari/537.36 Edge/17.17134', true, true],
  ['Mozilla/5.0 (Windows NT 10.0; Trident/7.0; rv:11.0) like Gecko', true, true],
  ['Chrome/131.0 Safari/537.36', false, false],
])('recognises unsupported Microsoft browsers: %s', (userAgent, isMicrosoft, isNotSupported) => {
  expect(detectMicrosoftBrowser(userAgent)).toEqual({ isMicrosoft, isNotSupported });
});
