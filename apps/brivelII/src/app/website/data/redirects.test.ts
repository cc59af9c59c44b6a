/*
 * Runs the redirects service on top of the real settings service, with one variable, `file`,
 * playing the stored settings. Reads turn `file` into JSON text and writes replace it, so each
 * step starts from what the previous one stored. Assigning to `file` directly stands for a change
 * by somebody else, which the services are not told about.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { enterClub } from '@app/session/testing';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import type { RedirectLink, SiteSettings } from '@common/wire/website';
import { Subject } from 'rxjs';
import { expect, it } from 'vitest';
import { RedirectsService } from './redirects.service';
import { SiteSettingsService } from './site-settings.service';
import { SiteWriter } from './site-writer';
import { WebMenuService } from './web-menu.service';

const link = (oldLink: string): RedirectLink => ({ oldLink, newLink: 'news' });

it('keeps redirects that another webmaster has added in the meantime', async () => {
  let file: SiteSettings = { siteURL: 'https://tern.example', redirectMap: [link('/a'), link('/b')] };
  // Replaces `file` as a whole, so settings that a change leaves out would be lost here, too. The
  // result `true` reports a successful write.
  const write = async (_club: object, _name: string, settings: SiteSettings) => {
    file = settings;
    return true;
  };
  // Without a second argument, the service becomes an empty object: enough to be injected, but
  // calling one of its methods would fail.
  const provide = (service: unknown, useValue: object = {}) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      ...[AlertsService, RightsService, ToastService, UserAccountService].map((service) => provide(service)),
      provide(SiteFilesReader, { readText: async () => JSON.stringify(file) }),
      provide(SiteWriter, { canEditSite: () => false, writeFile: write }),
      provide(WebMenuService, { menuChangesSubject: new Subject() }),
    ],
  });
  enterClub('tern');
  const redirects = TestBed.inject(RedirectsService);
  // `link` creates a new object here, which still matches because redirects are compared by both
  // addresses, not by identity.
  expect(await redirects.delete(link('/a'))).toBe(true);
  // Bypasses the services, so `/theirs` is only found if the next change reads the file again.
  file = { ...file, redirectMap: [...(file.redirectMap ?? []), link('/theirs')] };
  expect(await redirects.save(link('/mine'))).toBe(true);
  // `/a` is gone, and `/mine` comes last because a redirect without a predecessor is appended.
  expect(file.redirectMap?.map(({ oldLink }) => oldLink)).toEqual(['/b', '/theirs', '/mine']);
  expect(file.siteURL).toBe('https://tern.example');
  // The target page gets another address, and is deleted later.
  const targets = () => file.redirectMap?.map(({ newLink }) => newLink);
  const settings = TestBed.inject(SiteSettingsService);
  // The redirects store `news` without a slash, but `/news` has to match them.
  await settings.updatePageLinks('/news', 'stories');
  expect(targets()).toEqual(['stories', 'stories', 'stories']);
  // Without a new address, the targets become empty, but all three redirects stay in the list.
  await settings.updatePageLinks('stories');
  expect(targets()).toEqual(['', '', '']);
});
