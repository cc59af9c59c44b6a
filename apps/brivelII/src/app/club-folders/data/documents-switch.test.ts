import { TestBed } from '@angular/core/testing';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { expect, it, vi } from 'vitest';
import { DocumentsSwitchService } from './documents-switch.service';

it('switches documents on beside what else the club chose, and knows when that failed', async () => {
  const updateClubWS = vi.fn(async (): Promise<object | string> => ({}));
  TestBed.configureTestingModule({
    providers: [
      { provide: UserAccountService, useValue: { updateClubWS } },
      { provide: LoaderService, useValue: { withLoader: (work: () => unknown) => work() } },
    ],
  });
  const service = TestBed.inject(DocumentsSwitchService);
  const clientSettings = { theme: 'dark', customise: { clubDocuments: false, logo: 'big' } };
  const club = { club: 'hollowood', clientSettings } as unknown as ClubRecord;

  expect(await service.switchOn(club)).toBe(true);
  const on = { theme: 'dark', customise: { clubDocuments: true, logo: 'big' } };
  expect(updateClubWS).toHaveBeenLastCalledWith({ clientSettings: on }, 'hollowood');
  expect(clientSettings.customise.clubDocuments).toBe(false);

  expect(await service.switchOn({ club: 'hollowood' } as ClubRecord)).toBe(true);
  const first = { clientSettings: { customise: { clubDocuments: true } } };
  expect(updateClubWS).toHaveBeenLastCalledWith(first, 'hollowood');

  updateClubWS.mockResolvedValue('Only administrators may');
  expect(await service.switchOn(club)).toBe(false);
});
