import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { LanguageService } from '@app/platform/data/language.service';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { LogOutService } from './log-out.service';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';

it('asks who logs out while they write in another tab, if that ends with this one', async () => {
  const confirm = vi.fn(async () => false);
  const logout = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: AlertsService, useValue: { confirm } },
      { provide: BrandingService, useValue: { setBrandingDirectly: vi.fn() } },
      { provide: LanguageService, useValue: { text: String } },
      { provide: NavController, useValue: { navigateRoot: vi.fn() } },
      { provide: StoreWorkerAdapterService, useValue: { isLoaded: of(false) } },
      { provide: UserAccountService, useValue: { logout } },
      {
        provide: WebsocketService,
        useValue: { networkConnected: of(true), connected: 'isOpenWs', notSent: [] },
      },
    ],
  });
  const other = new BroadcastChannel('unsaved');
  other.onmessage = ({ data }) => data === 'ask' && other.postMessage('yes');
  const leaving = TestBed.inject(LogOutService);
  const stored = TestBed.inject(StoredLoginService);

  await stored.set({ userAccountId: 4, userHash: 'a', lastClubCode: 'saltmarsh', noPushTokens: true });
  await leaving.logout();
  expect(confirm).toHaveBeenCalledOnce();
  expect(logout).not.toHaveBeenCalled();

  await stored.empty();
  // The page would be loaded anew.
  vi.useFakeTimers();
  await leaving.logout();
  vi.useRealTimers();
  expect(confirm).toHaveBeenCalledOnce();
  expect(logout).toHaveBeenCalledOnce();
  other.close();
});
