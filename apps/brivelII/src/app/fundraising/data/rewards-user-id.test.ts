/*
 * Runs the id service against a replaced native plugin that keeps one id in memory. The steps of
 * the test build on each other: the phone starts without an id, gets one, and keeps it until the
 * end, so their order matters.
 */
import { TestBed } from '@angular/core/testing';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { expect, it, vi } from 'vitest';
import { RewardsUserIdService } from './rewards-user-id.service';

/**
 * Vitest moves `vi.mock` above the imports, so the state that its factory uses must be hoisted
 * too.
 */
const shell = vi.hoisted(() => ({ kept: '' }));
vi.mock('@capacitor/core', async (original) => ({
  ...(await original<object>()),
  registerPlugin: () => ({
    // Null stands for a phone without an id, which the service turns into an empty text.
    getUserId: async () => ({ userId: shell.kept || null }),
    setUserId: async ({ userId }: { userId: string }) => ({ userId: (shell.kept = userId) }),
  }),
}));

it('stores whose purchases a phone collects, and tells the server if it is another member', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const record = vi.fn(async () => true);
  TestBed.configureTestingModule({
    providers: [
      { provide: PlatformService, useValue: { isNative: true } },
      { provide: UserAttributesService, useValue: { record } },
    ],
  });
  const ids = TestBed.inject(RewardsUserIdService);
  await ids.checkRewardsUserAttribute(12, 5);
  expect(await ids.isCvId(12, 5)).toBe(false);

  await ids.checkRewardsUserId(112, 5);
  // Member 112 is already stored, so 77 changes nothing.
  await ids.checkRewardsUserId(77, 5);
  expect([await ids.isCvId(112, 5), await ids.isCvId(112, 6)]).toEqual([true, false]);
  // Only the part before "--" is compared, so another voucher id alone isn't reported.
  await ids.checkRewardsUserAttribute(112, 99);
  expect(record).not.toHaveBeenCalled();
  // The stored id begins with the same digits, but it is another member's.
  await ids.checkRewardsUserAttribute(12, 5);
  expect(record).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ userAccountId: 12, dravoVoucherId: 5, value: '112--5' }),
  );
});
