import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { enterClub } from '@app/session/testing';
import { firstKnown } from '@common/first-known';
import type { SiteMenu } from '@common/wire/website';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { SiteFilesReader } from './site-files';
import { SiteWriter } from './site-writer';
import { WebMenuService } from './web-menu.service';

it('has two webmasters begin a site with the same entries', async () => {
  let file: SiteMenu | undefined;
  const readText = async () => {
    if (file) return JSON.stringify(file);
    throw new Error('HTTP ERROR 404');
  };
  const write = async (_club: object, _name: string, menu: SiteMenu) => {
    file = menu;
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
      provide(SiteWriter, { mayEdit: () => true, write }),
    ],
  });
  enterClub('tern');
  const rename = async (menus: WebMenuService, page: string, anchorText: string) => {
    const { mainMenu } = await firstKnown(menus.getViewMenu());
    const lastEditedTimestamp = Date.now();
    menus.change(
      mainMenu.map((item) => (item.page === page ? { ...item, anchorText, lastEditedTimestamp } : item)),
    );
  };
  const [ann, ben] = [0, 1].map(() => TestBed.runInInjectionContext(() => new WebMenuService()));
  await rename(ann!, 'news', 'What is on');
  await rename(ben!, 'contact', 'Find us');
  await ann!.save();
  await ben!.save();
  expect(file?.mainMenu.map(({ anchorText }) => anchorText)).toEqual(['/', 'What is on', 'Find us']);
});
