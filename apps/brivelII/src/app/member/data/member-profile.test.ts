/*
 * Checks that MemberProfileService refuses to save a registration when the member's current
 * settings can't be fetched, and saves it without losing other settings once they can.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { MemberProfileService } from './member-profile.service';

beforeEach(() => vi.useFakeTimers());

it('doesn’t overwrite a member’s settings if the latest ones couldn’t be loaded', async () => {
  const { enter, world, trouble } = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const wren = world.personNamed('Wren Ito');
  const opened = book.getContactSync(wren.userAccountId)!;
  // This changes after the contact was read, so a save based on `opened` alone would lose
  // `quickUpload`.
  wren.brivelSettings = { ...wren.brivelSettings, quickUpload: true };

  trouble('getContacts', { refuse: 'The server is tired' });
  const profiles = TestBed.inject(MemberProfileService);
  await expect(profiles.updateNGBReg(opened)).rejects.toThrow('The server is tired');
  expect(wren.brivelSettings).toMatchObject({ quickUpload: true });

  // The same call with the same contact now succeeds, and the new flag is added beside
  // `quickUpload`.
  expect(await profiles.updateNGBReg(opened)).toBe(true);
  expect(wren.brivelSettings).toMatchObject({ quickUpload: true, ngbRegistration: true });
});
