import type { LanguageService } from '@app/platform/data/language.service';
import { countries, type Country, countryByCode } from '@common/countries';

/** A country as it stands in somebody's address, by its code or its English name, in the person's language. */
export function localisedCountryName(language: LanguageService, written: string): string {
  const country = countryByCode(written) ?? countries.find(({ name }) => name === written);
  return country ? countryNameFormatter(language)(country) : written;
}

/** Names countries in the person's language. Those of the United Kingdom share a code. */
export function countryNameFormatter(language: LanguageService): (country: Country) => string {
  const names = new Intl.DisplayNames(language.locale(), { type: 'region' });
  const isEnglish = language.current() === 'en';
  return ({ code, name }) => {
    const hasOwnCode = countries.filter((other) => other.code === code).length === 1;
    if (isEnglish) return name;
    return hasOwnCode ? (names.of(code) ?? name) : language.text(`countries.${name}`);
  };
}
