/*
 * Runs the start hook of `CompletePage` with stubs around the real `ClubRegisterService`, and
 * checks that it clears the `justRegistered` mark on the account.
 */
import { TestBed } from '@angular/core/testing';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { NavController } from '@ionic/angular/nav-controller';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { ClubEntranceService } from '../data/club-entrance.service';
import { CompletePage } from './complete.page';

it('allows new members to open all pages again', async () => {
  // This object stands in for the account service. It is kept in a variable because the page
  // changes it and the last line reads it again.
  const account = { justRegistered: { uaId: 7, userHash: 'hash' } };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      {
        provide: ClubEntranceService,
        useValue: { findLoadedClub: () => undefined, loadClub: async () => undefined },
      },
      { provide: GeneralUtilsService, useValue: {} },
      { provide: NavController, useValue: {} },
      { provide: ResolutionService, useValue: {} },
      { provide: UserAccountService, useValue: account },
    ],
  });
  // The constructor calls `inject` and `input`, so it needs an injection context. The template
  // isn't rendered, and the hook has to be called by hand.
  await TestBed.runInInjectionContext(() => new CompletePage()).ngOnInit();
  expect(account.justRegistered).toBeUndefined();
});
