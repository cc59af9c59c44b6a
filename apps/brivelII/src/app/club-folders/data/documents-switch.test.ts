/*
 * Runs the service with a fake `editClub`, which applies the change to a record held in the test,
 * and with a loader that just runs the work. A flag makes the fake refuse, so that success and
 * failure are checked on the same service.
 */
import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import type { ClubChange } from '@app/session/data/club-records.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { expect, it } from 'vitest';
import { DocumentsSwitchService } from './documents-switch.service';

it('activates the documents without changing other settings, and returns false if this fails', async () => {
  const chosen = { theme: 'dark', customise: { clubDocuments: false, logo: 'big' } };
  let latest = { clientSettings: chosen } as unknown as ClubRecord;
  let isRefused = false;
  const editClub = async (_: string, change: ClubChange) =>
    !isRefused && (latest = { ...latest, ...change(latest) });
  TestBed.configureTestingModule({
    providers: [
      { provide: UserAccountService, useValue: { editClub } },
      { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
    ],
  });
  const service = TestBed.inject(DocumentsSwitchService);
  // These settings are empty, unlike those in `latest`. If the service built its change from this
  // record, `theme` and `logo` would be lost below.
  const opened = { club: 'hollowood', clientSettings: {} } as ClubRecord;

  expect(await service.activateDocuments(opened)).toBe(true);
  expect(latest.clientSettings).toEqual({ theme: 'dark', customise: { clubDocuments: true, logo: 'big' } });
  // `chosen` was part of the first record, so this fails if the service writes to the existing
  // settings instead of copying them.
  expect(chosen.customise.clubDocuments).toBe(false);

  isRefused = true;
  expect(await service.activateDocuments(opened)).toBe(false);
});
