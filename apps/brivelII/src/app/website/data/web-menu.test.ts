/*
 * Tests how `WebMenuService` saves menu changes that overlap. `setUp` keeps one website file in
 * memory, and each service that `make` creates reads and writes this same file. `rename` changes
 * the menu inside a service, `save` writes it, and `saved` shows the texts that have reached the
 * file.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { enterClub } from '@app/session/testing';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { firstDefinedValue } from '@common/loadable';
import type { SiteMenu } from '@common/wire/website';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { SiteWriter } from './site-writer';
import { WebMenuService } from './web-menu.service';

function setUp() {
  let file: SiteMenu | undefined;
  // A test can replace `isFree` with a pending promise to hold a save open. `write` reads the
  // field at each call, so the replacement also works after the service was created.
  const line = { isFree: Promise.resolve() };
  const readText = async () => {
    if (file) return JSON.stringify(file);
    // Until the first save there is no menu file, so reading fails, and the entries have to come
    // from `beginning`.
    throw new Error('HTTP ERROR 404');
  };
  const write = async (_club: object, _name: string, menu: SiteMenu) => {
    // The file changes before the wait, so `saved` already shows the new menu while the save is
    // still pending.
    file = menu;
    await line.isFree;
    return true;
  };
  const beginning = { mainMenu: ['/', 'news', 'contact'].map((page) => ({ page, anchorText: page })) };
  const provide = (service: unknown, useValue: object = {}) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      ...[AlertsService, ToastService].map((service) => provide(service)),
      provide(ContactLabelService, { allContactLabels: of([]) }),
      provide(HttpService, { absoluteGetText: () => of(JSON.stringify(beginning)) }),
      provide(SiteFilesReader, { readText }),
      provide(SiteWriter, { canEditSite: () => true, writeFile: write }),
    ],
  });
  enterClub('tern');
  const make = () => TestBed.runInInjectionContext(() => new WebMenuService());
  return { make, line, saved: () => file?.mainMenu.map(({ anchorText }) => anchorText) };
}

async function rename(menus: WebMenuService, page: string, anchorText: string) {
  const { mainMenu } = await firstDefinedValue(menus.getViewMenu());
  const lastEditedTimestamp = Date.now();
  menus.changeMainMenu(
    mainMenu.map((item) => (item.page === page ? { ...item, anchorText, lastEditedTimestamp } : item)),
  );
}

it('uses the same entries if two webmasters start a website at the same time', async () => {
  const { make, saved } = setUp();
  const [ann, ben] = [make(), make()];
  await rename(ann, 'news', 'What is on');
  await rename(ben, 'contact', 'Find us');
  await ann.save();
  // Ben's copy was loaded before Ann saved and still has the old text "news". His save must not
  // bring it back.
  await ben.save();
  expect(saved()).toEqual(['/', 'What is on', 'Find us']);
});

it('keeps changes that are made while the previous one is being saved', async () => {
  const { make, saved, line } = setUp();
  const menus = make();
  await rename(menus, 'news', 'What is on');
  let free = () => {};
  line.isFree = new Promise((resolve) => (free = resolve));
  const first = menus.save();
  await vi.waitFor(() => expect(saved()).toEqual(['/', 'What is on', 'contact']));
  await rename(menus, 'contact', 'Find us');
  // Without this call, `first` would never settle, and the next line would wait forever.
  free();
  await Promise.all([first, menus.save()]);
  expect(saved()).toEqual(['/', 'What is on', 'Find us']);
});
