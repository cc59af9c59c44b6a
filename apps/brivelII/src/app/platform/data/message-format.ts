import { Injectable } from '@angular/core';
import {
  type InterpolatableTranslation,
  type InterpolatableTranslationObject,
  TranslateCompiler,
  type TranslationObject,
} from '@ngx-translate/core';
import { IntlMessageFormat } from 'intl-messageformat';

/** Fills in texts with placeholders and plurals, such as "{count, plural, one {# player} other {# players}}". */
@Injectable()
export class MessageFormatCompiler extends TranslateCompiler {
  compile(text: string, language: string): InterpolatableTranslation {
    if (!text.includes('{')) return text;
    // Writes large counts with a separator: "4,998 members". In plurals, this happens by itself.
    const grouped = text.replaceAll('{count}', '{count, number}');
    let message: IntlMessageFormat | undefined;
    return (values) => {
      try {
        message ??= new IntlMessageFormat(grouped, language, undefined, { ignoreTag: true });
        return String(message.format(values));
      } catch (error) {
        console.error(`The text "${text}" can't be filled in`, error);
        return text;
      }
    };
  }

  compileTranslations(texts: TranslationObject, language: string): InterpolatableTranslationObject {
    return Object.fromEntries(
      Object.entries(texts).map(([key, text]) => [
        key,
        typeof text === 'string'
          ? this.compile(text, language)
          : this.compileTranslations(text as TranslationObject, language),
      ]),
    );
  }
}
