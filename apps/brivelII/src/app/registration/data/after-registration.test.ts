import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { RegistrationSaveResult } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { expect, it, vi } from 'vitest';
import { AddRelativeService } from './add-relative.service';
import { AfterRegistrationService } from './after-registration.service';
import { ClubRegisterService } from './club-register.service';

it.each([
  [false, ['/app/contacts', 'told']],
  [true, ['told', '/club/waiting']],
])('leads who added a relative on, who waits: %s', async (waiting, steps) => {
  const done: string[] = [];
  const navigateRoot = vi.fn(async (path: string) => done.push(path));
  const account: Partial<UserAccountService> = {};
  TestBed.configureTestingModule({
    providers: [
      { provide: AddRelativeService, useValue: { added: async () => done.push('told') } },
      { provide: LanguageService, useValue: {} },
      { provide: NavController, useValue: { navigateRoot } },
      { provide: PlatformService, useValue: { isNative: false } },
      { provide: UserAccountService, useValue: account },
    ],
  });
  const register = TestBed.inject(ClubRegisterService);
  register.initRegObj('other');
  register.extendRegObject({ fromPath: '/app/contacts' });
  const players = [{ userAccountId: 2, contactAccount: false, waiting }];
  const reply = { userAccountId: 1, userHash: 'h', mobileNumber: '', players, guardians: [] };
  const club = { club: 'tern' } as ClubRecord;
  await TestBed.inject(AfterRegistrationService).afterSaved(reply satisfies RegistrationSaveResult, club);
  expect(done).toEqual(steps);
  // Neither home nor a second save takes it for a registration on its way.
  expect([account.justRegistered, register.getRegObj()]).toEqual([undefined, undefined]);
});
