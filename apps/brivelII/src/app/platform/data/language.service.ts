import { computed, effect, inject, Service } from '@angular/core';
import { websiteLanguage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import { TranslateLoader, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { KeyValueStorage } from './key-value-storage';

export const languages = ['en', 'es'] as const;
export type Language = (typeof languages)[number];

/**
 * A loader for texts. Some loaders only load the texts of the first page at first, and all others with
 * `loadAllTexts()`.
 */
type PartialLoader = TranslateLoader & { loadAllTexts?(): Promise<void> };

/** The app's language: the one that the person chose, or the device's by default. */
@Service()
export class LanguageService {
  private readonly storage = inject(KeyValueStorage);
  private readonly translations = inject(TranslateService);
  private readonly loader: PartialLoader | null = inject(TranslateLoader, { optional: true });

  readonly current = computed(() => toSupportedLanguage(this.translations.currentLang()) ?? 'en');

  /** The language with the device's country, such as "en-GB". It also decides how dates are written. */
  readonly locale = computed(() => {
    const language = this.current();
    const deviceLocale = navigator.languages.find((locale) => toSupportedLanguage(locale) === language);
    return deviceLocale ?? language;
  });

  private initialLanguageApplied?: Promise<void>;

  constructor() {
    effect(() => {
      document.documentElement.lang = this.current();
    });
  }

  start(): Promise<void> {
    this.initialLanguageApplied = this.applyInitialLanguage();
    return this.initialLanguageApplied;
  }

  private async applyInitialLanguage(): Promise<void> {
    const storedLanguage = toSupportedLanguage(await this.storage.get('language'));
    const [deviceLanguage] = navigator.languages.flatMap((locale) => toSupportedLanguage(locale) ?? []);
    await this.useLanguage(storedLanguage ?? deviceLanguage ?? 'en');
  }

  /** Changes the language, and remembers it on this device. */
  async choose(language: Language): Promise<void> {
    await this.useLanguage(language);
    // If the device is full, the choice is lost at the next start.
    await this.storage.set('language', language).catch(() => undefined);
  }

  /**
   * Loads the texts of all pages. When the app starts, it has only loaded those of the first page. Without a connection,
   * this does nothing, and the texts are loaded later.
   */
  async loadAllTexts(): Promise<void> {
    await this.initialLanguageApplied;
    await this.loader?.loadAllTexts?.().catch(() => undefined);
  }

  /** The translated text for a key. Anything that isn't a key is returned unchanged. */
  text(keyOrText: string, values?: Record<string, unknown>): string {
    const dictionary = this.dictionary();
    // A page can be called "events", which is also the name of a whole group of texts.
    const isInDictionary = Object.hasOwn(dictionary, keyOrText) && typeof dictionary[keyOrText] !== 'object';
    const looksLikeKey = /^\w+(\.[\w-]+)+$/.test(keyOrText);
    if (!isInDictionary && !looksLikeKey) return keyOrText;

    const translation: unknown = this.translations.instant(keyOrText, values);
    return typeof translation === 'string' ? translation : keyOrText;
  }

  /**
   * Returns a text that other members will read, in the language of their club. The person who sends it may use the app
   * in another one.
   */
  async textForMembers(
    club: Pick<ClubRecord, 'countryCode'>,
    key: string,
    values?: Record<string, unknown>,
  ): Promise<string> {
    const clubLanguage = websiteLanguage(club);
    if (clubLanguage === this.current()) return this.text(key, values);

    try {
      await firstValueFrom(this.translations.reloadLang(clubLanguage));
    } catch {
      // Without a connection, the texts of the other language can't be loaded.
      return this.text(key, values);
    }
    const translation = this.translations.getParsedResult(key, values, clubLanguage);
    return typeof translation === 'string' ? translation : this.text(key, values);
  }

  /**
   * Translates a message from the server. In the dictionary, names and numbers are in braces: "{name} is in the club
   * already".
   */
  translateServerMessage(sentence: string): string {
    const dictionary = this.dictionary();
    if (Object.hasOwn(dictionary, sentence)) return this.text(sentence);

    const patterns = Object.keys(dictionary).filter((key) => key.includes('{'));
    for (const pattern of patterns) {
      const values = extractValues(sentence, pattern);
      if (values) return this.text(pattern, values);
    }
    return this.text(sentence);
  }

  /** The texts of the current language by their keys. It is empty until the first texts have loaded. */
  private dictionary(): Record<string, unknown> {
    return this.translations.getTranslations(this.current()) ?? {};
  }

  private async useLanguage(language: Language): Promise<void> {
    await firstValueFrom(this.translations.use(language));
  }
}

/** The language of a locale such as "es-MX". Returns undefined if the app isn't translated into it. */
function toSupportedLanguage(locale: string | null | undefined): Language | undefined {
  const [languageCode] = (locale ?? '').split('-');
  return languages.find((language) => language === languageCode);
}

/**
 * Finds the values in a sentence: with the pattern "{name} is in the club already", "Ana is in the club already" has the
 * name "Ana". Returns undefined if the sentence doesn't match.
 */
function extractValues(sentence: string, pattern: string): Record<string, string> | undefined {
  const escapedPattern = pattern.replace(/[.*+?^$|()[\]\\]/g, '\\$&');
  const patternWithGroups = escapedPattern.replace(/\{(\w+)\}/g, '(?<$1>.+)');
  return new RegExp(`^${patternWithGroups}$`).exec(sentence)?.groups;
}
