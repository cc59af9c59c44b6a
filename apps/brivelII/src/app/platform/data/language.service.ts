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
  private readonly loader: (TranslateLoader & { complete?(): Promise<void> }) | null = inject(
    TranslateLoader,
    {
      optional: true,
    },
  );

  readonly current = computed(() => known(this.translations.currentLang() ?? '') ?? 'en');

  /** The language with the device's country, such as "en-GB". It also decides how dates are written. */
  readonly locale = computed(
    () => navigator.languages.find((locale) => known(locale) === this.current()) ?? this.current(),
  );

  private started?: Promise<void>;

  constructor() {
    effect(() => (document.documentElement.lang = this.current()));
  }

  start(): Promise<void> {
    this.started = this.begin();
    return this.started;
  }

  private async begin(): Promise<void> {
    const stored = await this.storage.get('language');
    await this.show(known(stored ?? '') ?? navigator.languages.map(known).find(Boolean) ?? 'en');
  }

  async choose(language: Language): Promise<void> {
    await this.show(language);
    // If the device is full, the choice is lost at the next start.
    await this.storage.set('language', language).catch(() => undefined);
  }

  /**
   * Loads all texts of the app. At the start, only those of the first page are loaded. Without a connection, the others
   * follow later.
   */
  async loadAllTexts(): Promise<void> {
    await this.started;
    await this.loader?.complete?.().catch(() => undefined);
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
      const values = pattern.includes('{') && valuesIn(sentence, pattern);
      if (values) return this.text(pattern, values);
    }
    return this.text(sentence);
  }

  private async show(language: Language): Promise<void> {
    await firstValueFrom(this.translations.use(language));
  }
}

function known(locale: string): Language | undefined {
  return languages.find((language) => locale.split('-')[0] === language);
}

function valuesIn(sentence: string, pattern: string): Record<string, string> | undefined {
  const escaped = pattern.replace(/[.*+?^$|()[\]\\]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.+)');
  return new RegExp(`^${escaped}$`).exec(sentence)?.groups;
}
