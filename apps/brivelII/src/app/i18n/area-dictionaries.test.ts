/*
 * Checks which texts the translation service knows after AreaDictionaries, its loader, has loaded
 * them in different orders and languages. The mocked dictionaries of home lack the raffle text, so
 * that text shows whether the full set has arrived. Each test gets fresh services, a stored login
 * and the address of the dashboard.
 */
import { TestBed } from '@angular/core/testing';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { provideTranslateService, TranslateLoader, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { AreaDictionaries } from './area-dictionaries';

// On a busy phone, the texts of home may arrive later than all texts.
vi.mock('./en-home', async () => {
  // The module is cached after its first import, so the wait affects the first test that loads it
  // and not the later ones.
  await new Promise((resolve) => setTimeout(resolve, 50));
  return { default: [{ home: 'Home' }] };
});
vi.mock('./en', () => ({ default: [{ home: 'Home' }, { raffle: 'Raffle' }] }));
vi.mock('./es-home', () => ({ default: [{ home: 'Inicio' }] }));
vi.mock('./es-whole', () => ({ default: [{ home: 'Inicio' }, { raffle: 'Rifa' }] }));

let translations: TranslateService;
let dictionaries: AreaDictionaries;
beforeEach(() => {
  history.replaceState({}, '', '/app/dashboard');
  // The promise for the first visible page never resolves, so work that waits for it doesn't start
  // during a test.
  TestBed.configureTestingModule({
    providers: [
      AreaDictionaries,
      provideTranslateService({ loader: { provide: TranslateLoader, useExisting: AreaDictionaries } }),
      { provide: KeyValueStorage, useValue: { get: async () => 'a login' } },
      { provide: PlatformService, useValue: { isNative: false } },
      { provide: FirstViewService, useValue: { firstPageVisible: new Promise(() => undefined) } },
    ],
  });
  translations = TestBed.inject(TranslateService);
  dictionaries = TestBed.inject(AreaDictionaries);
});

it('keeps all texts if they arrive before those of the first page', async () => {
  // Loading starts here, but isn't awaited yet, so that both loads overlap.
  const firstTexts = firstValueFrom(translations.use('en'));
  // Lets the first load take a step before all texts are requested.
  await Promise.resolve();
  await dictionaries.loadAllTexts();
  await firstTexts;

  // If the late texts of home had replaced the full set, this would return the key, raffle, in
  // lower case.
  expect(translations.instant('raffle')).toBe('Raffle');
});

it('loads all texts of another language at once', async () => {
  await firstValueFrom(translations.use('en'));
  // A missing text comes back as its key. Here raffle stays a key, which proves that English has
  // just the texts of home so far.
  expect(translations.instant(['home', 'raffle'])).toEqual({ home: 'Home', raffle: 'raffle' });

  await firstValueFrom(translations.use('es'));
  expect(translations.instant(['home', 'raffle'])).toEqual({ home: 'Inicio', raffle: 'Rifa' });
});

it('writes to members in the language of their club, and leaves the app in its own', async () => {
  await firstValueFrom(translations.use('en'));
  const language = TestBed.inject(LanguageService);
  expect(await language.textForMembers({ countryCode: 'ES' }, 'raffle')).toBe('Rifa');
  expect(await language.textForMembers({ countryCode: 'GB' }, 'home')).toBe('Home');
  // This would be Inicio if the Spanish text for members had switched the language of the app.
  expect(translations.instant('home')).toBe('Home');
});
