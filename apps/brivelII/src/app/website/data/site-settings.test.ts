/*
 * Runs one settings form through three saves against an in-memory file, and checks both what is
 * stored and whether a toast appears. Reading and writing go through the same `file` variable, so
 * assigning to it between two saves plays the part of another person's change. The steps build on
 * each other: the toast count is never reset, and the second save needs the file that the first
 * one left.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { enterClub } from '@app/session/testing';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { firstDefinedValue } from '@common/loadable';
import type { SiteSettings } from '@common/wire/website';
import { expect, it, vi } from 'vitest';
import { SiteSettingsService } from './site-settings.service';
import { SiteWriter } from './site-writer';
import { WebMenuService } from './web-menu.service';

it('reports another person’s change only if it is overwritten, even if the file was still empty', async () => {
  let file = '{}';
  const presentToast = vi.fn();
  // Stores exactly the settings it is given. Other people's changes therefore survive only if they
  // were merged in before this call.
  const write = async (_club: object, _name: string, settings: SiteSettings) => {
    file = JSON.stringify(settings);
    return true;
  };
  // Services without a value become empty objects: they can be injected, but calling a method on
  // them would throw.
  const provide = (service: unknown, useValue: object = {}) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(AlertsService),
      provide(RightsService),
      provide(UserAccountService),
      provide(ToastService, { presentToast }),
      provide(SiteFilesReader, { readText: async () => file }),
      provide(SiteWriter, { canEditSite: () => false, writeFile: write }),
      provide(WebMenuService, { menuChangesSubject: { next: vi.fn() }, markDesignChanged: vi.fn() }),
    ],
  });
  enterClub('tern');
  const settings = TestBed.inject(SiteSettingsService);
  const before = (await firstDefinedValue(settings.getViewSiteSettings()))!;
  const accounts = { facebook: '', twitter: '', youtube: '', Instagram: '' };
  const named = (facebook: string) => ({
    ...before,
    socialAccounts: { ...accounts, facebook },
  });
  expect(await settings.save(named('tern'), before)).toBe(true);
  expect(JSON.parse(file)).toMatchObject({ socialAccounts: { facebook: 'tern' } });
  expect(presentToast).not.toHaveBeenCalled();

  // Save the form again without opening it anew, so `before` is still the version from the start. Other people's
  // changes are kept.
  file = JSON.stringify({ ...JSON.parse(file), mainNewsPage: 'news' });
  // The file says 'tern' while `before` predates it, but that difference comes from this person's
  // own first save, so no toast is expected.
  expect(await settings.save(named(''), before)).toBe(true);
  expect(JSON.parse(file)).toMatchObject({ socialAccounts: { facebook: '' }, mainNewsPage: 'news' });
  expect(presentToast).not.toHaveBeenCalled();

  // Now all three versions differ: the form started from 'tern', the file holds 'theirs' and
  // 'mine' is saved. The save still succeeds, with one toast.
  file = JSON.stringify(named('theirs'));
  expect(await settings.save(named('mine'), named('tern'))).toBe(true);
  expect(presentToast).toHaveBeenCalledTimes(1);
});
