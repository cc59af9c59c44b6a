/*
 * Checks how `text()` tells keys from plain text, with a small nested dictionary set by hand
 * instead of a loader.
 */
import { TestBed } from '@angular/core/testing';
import { provideTranslateService, TranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { LanguageService } from './language.service';

it('shows a name as it is, although a group of texts has the same name', () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  TestBed.inject(TranslateService).setTranslation('en', { Cancel: 'Stop', events: { title: 'Calendar' } });
  const language = TestBed.inject(LanguageService);
  // "events" leads to an object and has no dot, so it comes back unchanged; the dot sends
  // "events.title" to the nested lookup.
  expect(['Cancel', 'events', 'events.title'].map((text) => language.text(text))).toEqual([
    'Stop',
    'events',
    'Calendar',
  ]);
});
