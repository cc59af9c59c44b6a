/*
 * Appoints a member as treasurer through SpecialRolesService, then checks the result against the
 * membership in the test world. Each test calls open first, which signs in and confirms every
 * question, and may then make a request slow or refused before it calls appoint.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { TimeOutError } from '@app/platform/data/loader.service';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { SpecialRolesService } from './special-roles.service';

beforeEach(() => vi.useFakeTimers());

async function open() {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const { userAccountId } = device.world.personNamed('Wren Ito');
  // Reads the contact anew at each call, so it also shows what appoint has changed.
  const wren = () => book.getContactSync(userAccountId)!;
  const appoint = async () => {
    const choice = {
      title: 'Treasurer',
      specialRole: 'treasurer',
      socialMedia: false,
      manages: false,
    } as const;
    // A failure becomes the result, so that it isn't an unhandled rejection while the clock moves.
    const saved = TestBed.inject(SpecialRolesService)
      .saveChanges(wren(), choice, false)
      .catch((error: unknown) => error);
    await vi.advanceTimersByTimeAsync(30_000);
    return saved;
  };
  return { ...device, appoint, wren, place: () => device.world.membership('saltmarsh', userAccountId) };
}

it('makes an officer an administrator with the limits of their post', async () => {
  const { appoint, place, wren } = await open();
  expect(await appoint()).toMatchObject({ voucherAdministrator: true });
  expect(place()).toMatchObject({ administrator: true, treasurer: true });
  expect(wren().address.clubAccesses?.access?.noClubAdmin).toBe(true);
});

it('makes nobody a full administrator because the connection was lost', async () => {
  const { appoint, place, trouble } = await open();
  // The answer would take 60 seconds, but appoint moves the clock by only 30, so the time-out has
  // to come first. The error leaves saveChanges before it asks for administrator rights.
  trouble('updateProfile', { delay: 60_000 });
  expect(await appoint()).toBeInstanceOf(TimeOutError);
  expect(place()?.administrator).toBe(false);
});

it('leaves a member as they were when they may not become an administrator', async () => {
  const { appoint, place, trouble } = await open();
  trouble('clubAdmin', { refuse: 'Not today' });
  expect(await appoint()).toBeUndefined();
  // The role was saved before the refusal, so treasurer is false only because the earlier fields
  // were saved back.
  expect(place()).toMatchObject({ administrator: false, treasurer: false });
});
