/*
 * Runs server sentences through `LanguageService` with the real Spanish catalogue and compares the
 * complete result. The cases cover a fixed sentence, sentences with a name, number or file name
 * inside, and one that the catalogue doesn't know, which must come back unchanged, placeholder
 * included.
 */
import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { MessageFormatCompiler } from '@app/platform/data/message-format';
import { provideTranslateCompiler, provideTranslateService, TranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import es from '../i18n/refusals-es.json';

it.each([
  ['This isn’t a valid date', 'Esta fecha no es válida'],
  ['Zoë (15) is already in the club', 'Zoë (15) ya está en el club'],
  [
    '“Cup.final.png” can’t be read. Please choose another picture.',
    '“Cup.final.png” no se puede leer. Elige otra imagen.',
  ],
  ['Your card was declined.', 'Tu tarjeta ha sido rechazada.'],
  ['We can’t find this dragon', 'No se ha encontrado'],
  ['Come back on Monday, {name}', 'Come back on Monday, {name}'],
])('translates “%s” into Spanish', (sentence, spanish) => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService({ compiler: provideTranslateCompiler(MessageFormatCompiler) })],
  });
  const translations = TestBed.inject(TranslateService);
  // The catalogue is registered before `use` selects the language, because no loader is configured
  // here that could fetch it.
  translations.setTranslation('es', es);
  translations.use('es');
  expect(TestBed.inject(LanguageService).translateServerMessage(sentence)).toBe(spanish);
});
