import { Service } from '@angular/core';
import {
  type InterpolatableTranslation,
  type InterpolatableTranslationObject,
  TranslateCompiler,
  type TranslationObject,
} from '@ngx-translate/core';
import { fillInMessage, type MessagePart, parseMessage } from './message-parts';

/** Fills in texts with placeholders and plurals, such as "{count, plural, one {# player} other {# players}}". */
@Service({ autoProvided: false })
export class MessageFormatCompiler extends TranslateCompiler {
  compile(text: string, language: string): InterpolatableTranslation {
    if (!text.includes('{')) return text;

    // Writes large counts with a separator, as in "4,998 members". Plurals do this by themselves.
    const textWithSeparators = text.replaceAll('{count}', '{count, number}');
    let parts: MessagePart[] | undefined;
    return (values = {}) => {
      try {
        parts ??= parseMessage(textWithSeparators);
        return fillInMessage(parts, values, language);
      } catch (error) {
        console.error(`The text "${text}" can't be filled in`, error);
        return text;
      }
    };
  }

  compileTranslations(texts: TranslationObject, language: string): InterpolatableTranslationObject {
    const compiledEntries = Object.entries(texts).map(([key, text]) => {
      const isText = typeof text === 'string';
      const compiled = isText
        ? this.compile(text, language)
        : this.compileTranslations(text as TranslationObject, language);
      return [key, compiled];
    });
    return Object.fromEntries(compiledEntries);
  }
}
