/*
 * Gives the translation library one dictionary per language, built from the texts of a few areas.
 * A request for a language imports that language's module, whose default export is a list of
 * objects, and merges the list into a single object.
 */
import { Service } from '@angular/core';
import { mergeDeep, type TranslateLoader, type TranslationObject } from '@ngx-translate/core';
import { from, map, type Observable } from 'rxjs';

/**
 * The imports are inside functions, so a language's texts are loaded only when its function is
 * called. The keys also define which languages `getTranslation` accepts, so a new language needs
 * an entry here and a module with the same kind of default export.
 */
const DICTIONARIES = { en: () => import('./en'), es: () => import('./es') };

/** Loads only the texts that the check-in needs. */
@Service({ autoProvided: false })
export class CheckInDictionaries implements TranslateLoader {
  /**
   * The language has to be a key of `DICTIONARIES`. For any other value there is no function to
   * call, so this throws at once instead of returning an Observable that fails.
   */
  getTranslation(language: keyof typeof DICTIONARIES): Observable<TranslationObject> {
    // The import starts with this call, not with the subscription. If it fails, the Observable
    // reports the error. The merge goes into nested objects: `{ a: { x: 1 } }` and `{ a: { y: 2 }
    // }` become `{ a: { x: 1, y: 2 } }`. If two areas have a text under the same key, the later
    // one in the list wins.
    return from(DICTIONARIES[language]()).pipe(
      map(({ default: areas }) => (areas as object[]).reduce<TranslationObject>(mergeDeep, {})),
    );
  }
}
