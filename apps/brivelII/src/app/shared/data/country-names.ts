import type { LanguageService } from '@app/platform/data/language.service';
import { countries, type Country } from '@common/countries';

/** Names countries in the person's language. Those of the United Kingdom share a code. */
export function countryNames(language: LanguageService): (country: Country) => string {
  const names = new Intl.DisplayNames(language.locale(), { type: 'region' });
  const isEnglish = language.current() === 'en';
  return ({ code, name }) => {
    const hasOwnCode = countries.filter((other) => other.code === code).length === 1;
    if (isEnglish) return name;
    return hasOwnCode ? (names.of(code) ?? name) : language.text(`countries.${name}`);
  };
}
