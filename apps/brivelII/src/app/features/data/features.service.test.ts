/*
 * Tests how the help lists recover from a failed request and from a change of language during
 * loading. A fake file reader passes the file name and the current language to a function of each
 * test, which decides when and how a request is answered.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { firstValueFrom } from 'rxjs';
import { expect, it } from 'vitest';
import { FeaturesService } from './features.service';

function setUp(find: (name: string, language: string) => Promise<object[] | undefined>) {
  const current = signal('en');
  // An id of 0 means no club member, so the service reads pages.json even in English and doesn't
  // need the empty SitesPagesService.
  const club = { addressBookId: 0 };
  TestBed.configureTestingModule({
    providers: [
      { provide: LanguageService, useValue: { current } },
      { provide: ClubService, useValue: { getCurrentClub: () => club } },
      { provide: Router, useValue: {} },
      { provide: SitesPagesService, useValue: {} },
      {
        provide: SiteFilesReader,
        useValue: { readJson: (_: object, name: string) => find(name, current()) },
      },
    ],
  });
  return { service: TestBed.inject(FeaturesService), current };
}

it('knows if a part of the help couldn’t be loaded, and tries again later', async () => {
  let isOnline = false;
  const { service } = setUp(async (name) => {
    if (name === 'pages.json' && !isOnline) throw new Error('No connection');
    return [{ url: 'chats' }];
  });
  await service.load();
  expect(service.isPartial()).toBe(true);
  isOnline = true;
  // Requests only pages.json again, since the features were already loaded by the first call.
  await service.load();
  expect(service.isPartial()).toBe(false);
  expect(await firstValueFrom(service.getInfoPages())).toHaveLength(1);
});

it('shows the help in the language that was selected last, even if its answer arrives first', async () => {
  const answers = new Map<string, () => void>();
  const { service, current } = setUp(async (name, language) => {
    // Each request stays open until the test calls its stored function, which lets the test choose
    // the order of the answers.
    await new Promise<void>((answer) => answers.set(`${language} ${name}`, answer));
    return [{ url: language }];
  });
  // Delivers the initial 'en' to the service, which skips the first value. Without this step, 'es'
  // would be that first value and the change would go unnoticed.
  TestBed.tick();
  const loading = service.load();
  current.set('es');
  TestBed.tick();
  answers.get('es pages.json')?.();
  answers.get('es features.json')?.();
  // Joins the Spanish requests that the language change has started, so both lists are filled
  // before the English answers arrive.
  await service.load();
  answers.get('en pages.json')?.();
  answers.get('en features.json')?.();
  // The first call also has to finish, although its English rows are thrown away.
  await loading;
  expect(await firstValueFrom(service.getInfoPages())).toEqual([{ url: 'es' }]);
});
