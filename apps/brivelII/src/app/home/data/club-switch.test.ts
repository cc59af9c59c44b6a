/*
 * The faked navigation resolves to false, which is how a page refuses to be left. The switch must
 * then end before it reaches the loader, and the spy on the loader shows whether it did.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ChangeClubService } from '@app/shared/data/change-club.service';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { expect, test, vi } from 'vitest';
import { ClubSwitchService } from './club-switch.service';

test('stays in the current club if a page with unsaved changes prevents the switch', async () => {
  const withLoader = vi.fn();
  // Empty objects are enough for the other services, because creating the service reads nothing
  // from them but isLarge, and the switch returns before it calls them.
  const provide = (token: unknown, useValue: object) => ({ provide: token, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(NavController, { navigateRoot: () => Promise.resolve(false) }),
      provide(LoaderService, { withLoader }),
      ...[AddressBookService, ChangeClubService, ResolutionService, ToastService, UserAccountService].map(
        (token) => provide(token, {}),
      ),
    ],
  });
  await TestBed.inject(ClubSwitchService).switchTo({ club: 'saltmarsh' } as ClubRecord, 'home');
  // The club is only changed inside the function given to the loader, so without this call the
  // current club stays.
  expect(withLoader).not.toHaveBeenCalled();
});
