/*
 * Checks how `StripeService` picks live or test keys, and the link with which a club connects its
 * account. The tests replace the platform, and where the host matters also the global `location`,
 * then ask the real service.
 */
import { TestBed } from '@angular/core/testing';
import { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';
import { afterEach, expect, it, vi } from 'vitest';
import { StripeService } from './stripe.service';

const { debugHost } = Environment.cardPayments;

/**
 * Sets `forceLive` after the field initialiser has read it from `Environment`. This is early
 * enough, because the service decides again on each call.
 */
function service(platform: Partial<PlatformService>, forceLive: boolean) {
  TestBed.configureTestingModule({ providers: [{ provide: PlatformService, useValue: platform }] });
  return Object.assign(TestBed.inject(StripeService), { forceLive });
}

afterEach(() => vi.unstubAllGlobals());

// On a phone the host has no effect, only `isDebug`. In a browser the host must equal `debugHost`
// exactly, so adding `.example` gives live keys. `forceLive` wins over both.
it.each([
  ['a phone of a member', { isNative: true, isDebug: false }, 'localhost', false, true],
  ['a phone of a developer', { isNative: true, isDebug: true }, 'localhost', false, false],
  ['one that is told to be live', { isNative: true, isDebug: true }, 'localhost', true, true],
  ['a browser', { isNative: false, isDebug: false }, 'club.example', false, true],
  ['a host that only begins like a developer’s', { isNative: false }, `${debugHost}.example`, false, true],
  ['a developer’s browser', { isNative: false, isDebug: false }, debugHost, false, false],
  ['one that is told to be live', { isNative: false, isDebug: false }, debugHost, true, true],
])('knows whether payments are real on %s', (_, platform, host, forceLive, isLive) => {
  vi.stubGlobal('location', { host });
  const keys = service(platform, forceLive);
  expect(keys.checkLiveMode()).toBe(isLive);
  // The returned keys also carry `livemode`, so this compares only the fields that the environment
  // lists.
  expect(keys.getKeys()).toMatchObject(Environment.cardPayments[isLive ? 'live' : 'test']);
});

it('creates the link for a club to connect its account', () => {
  const link = service({ isNative: false }, true).getStripeConnectLink('https%3A%2F%2Fx', 'email');
  expect(link).toMatch(
    /\/oauth\/authorize\?response_type=code&scope=read_write&client_id=[\w-]+&redirect_uri=https%3A%2F%2Fx&always_prompt=true&stripe_user\[email\]$/,
  );
});
