import type { LanguageService } from '@app/platform/data/language.service';
import { countries, type Country, countryByCode } from '@common/countries';

/** Translates a country from somebody's address, which may be a code or an English name. */
export function localisedCountryName(language: LanguageService, written: string): string {
  const country = countryByCode(written) ?? countries.find(({ name }) => name === written);
  return country ? countryNameFormatter(language)(country) : written;
}

/**
 * Returns a function that translates countries. The countries of the United Kingdom share one code, so they have texts
 * of their own.
 */
export function countryNameFormatter(language: LanguageService): (country: Country) => string {
  const names = new Intl.DisplayNames(language.locale(), { type: 'region' });
  const isEnglish = language.current() === 'en';
  return ({ code, name }) => {
    const hasOwnCode = countries.filter((other) => other.code === code).length === 1;
    if (isEnglish) return name;
    return hasOwnCode ? (names.of(code) ?? name) : language.text(`countries.${name}`);
  };
}
