import { TestBed } from '@angular/core/testing';
import type { ClubChange } from '@app/session/data/club-records.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { expect, it, vi } from 'vitest';
import { RegistrationSettingsService } from './registration-settings.service';

it('keeps a change that is made while another one is being saved, and undoes those that are refused', async () => {
  let record = { club: 'tern', registrationSettings: { juniorCutOffDate: 5 } } as unknown as ClubRecord;
  let isRefused = false;
  const save = vi.fn();
  const account = {
    editClub: async (_: string, change: ClubChange) => {
      const changes = change(record);
      if (changes) {
        save(changes);
      }
      // An accepted change replaces the record, so the next change builds on it. A refusal returns
      // false and leaves the record alone.
      return !isRefused && (record = { ...record, ...changes });
    },
  };
  TestBed.configureTestingModule({ providers: [{ provide: UserAccountService, useValue: account }] });
  const settings = TestBed.inject(RegistrationSettingsService);
  const first = settings.saveSetting('tern', 'waitingRoom', false);
  const second = settings.saveSetting('tern', 'postcodeRequired', true);
  // Nothing has been awaited yet, so this also covers values that are shown before their save has
  // finished.
  expect(settings.settingsOf(record)).toMatchObject({ waitingRoom: false, postcodeRequired: true });
  expect(
    settings.settingsOf({ ...record, club: 'saltmarsh', registrationSettings: undefined }),
  ).toMatchObject({ waitingRoom: true, postcodeRequired: false });
  expect(await Promise.all([first, second])).toEqual([true, true]);
  expect(record.registrationSettings).toEqual({
    juniorCutOffDate: 5,
    waitingRoom: false,
    postcodeRequired: true,
  });

  // The record already holds false, so the change function returns undefined and the count of
  // saves stays at two.
  await settings.saveSetting('tern', 'waitingRoom', false);
  expect(save).toHaveBeenCalledTimes(2);

  isRefused = true;
  await settings.saveSetting('tern', 'waitingRoom', true);
  // The refused true is dropped, and the stored false shows again.
  expect(settings.settingsOf(record)).toMatchObject({ waitingRoom: false });
});
