import { computed, effect, inject, Injectable } from '@angular/core';
import { TranslateLoader, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { KeyValueStorage } from './key-value-storage';

export const languages = ['en', 'es'] as const;
export type Language = (typeof languages)[number];

/** The app's language: the one that the person chose, or the device's by default. */
@Injectable({ providedIn: 'root' })
export class LanguageService {
  private readonly storage = inject(KeyValueStorage);
  private readonly translations = inject(TranslateService);
  private readonly loader: (TranslateLoader & { loadAllTexts?(): Promise<void> }) | null = inject(
    TranslateLoader,
    {
      optional: true,
    },
  );

  readonly current = computed(() => toSupportedLanguage(this.translations.currentLang() ?? '') ?? 'en');

  /** The language with the device's country, such as "en-GB". It also decides how dates are written. */
  readonly locale = computed(
    () =>
      navigator.languages.find((locale) => toSupportedLanguage(locale) === this.current()) ?? this.current(),
  );

  private initialLanguageApplied?: Promise<void>;

  constructor() {
    effect(() => (document.documentElement.lang = this.current()));
  }

  start(): Promise<void> {
    this.initialLanguageApplied = this.applyInitialLanguage();
    return this.initialLanguageApplied;
  }

  private async applyInitialLanguage(): Promise<void> {
    const stored = await this.storage.get('language');
    await this.useLanguage(
      toSupportedLanguage(stored ?? '') ?? navigator.languages.map(toSupportedLanguage).find(Boolean) ?? 'en',
    );
  }

  async choose(language: Language): Promise<void> {
    await this.useLanguage(language);
    // If the device is full, the choice is lost at the next start.
    await this.storage.set('language', language).catch(() => undefined);
  }

  /**
   * Loads all texts of the app. At the start, only those of the first page are loaded. Without a connection, the others
   * follow later.
   */
  async loadAllTexts(): Promise<void> {
    await this.initialLanguageApplied;
    await this.loader?.loadAllTexts?.().catch(() => undefined);
  }

  /** The translated text for a key. Anything that isn't a key is returned unchanged. */
  text(keyOrText: string, values?: Record<string, unknown>): string {
    // Before the first texts have loaded, there are no translations.
    const words = this.translations.getTranslations(this.current()) ?? {};
    const isWord = Object.hasOwn(words, keyOrText);
    if (!isWord && !/^\w+(\.[\w-]+)+$/.test(keyOrText)) return keyOrText;
    const text: unknown = this.translations.instant(keyOrText, values);
    return typeof text === 'string' ? text : keyOrText;
  }

  /**
   * Translates a message from the server. In the dictionary, names and numbers are in braces: "{name} is in the club
   * already".
   */
  translateServerMessage(sentence: string): string {
    const words = this.translations.getTranslations(this.current()) ?? {};
    if (Object.hasOwn(words, sentence)) return this.text(sentence);
    for (const pattern of Object.keys(words)) {
      const values = pattern.includes('{') && extractValues(sentence, pattern);
      if (values) return this.text(pattern, values);
    }
    return this.text(sentence);
  }

  private async useLanguage(language: Language): Promise<void> {
    await firstValueFrom(this.translations.use(language));
  }
}

function toSupportedLanguage(locale: string): Language | undefined {
  return languages.find((language) => locale.split('-')[0] === language);
}

function extractValues(sentence: string, pattern: string): Record<string, string> | undefined {
  const escaped = pattern.replace(/[.*+?^$|()[\]\\]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.+)');
  return new RegExp(`^${escaped}$`).exec(sentence)?.groups;
}
