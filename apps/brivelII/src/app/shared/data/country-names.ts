import type { LanguageService } from '@app/platform/data/language.service';
import { countries, type Country, countryByCode } from '@common/countries';

/** Translates a country from somebody's address, which may be a code or an English name. */
export function localisedCountryName(language: LanguageService, codeOrName: string): string {
  const country = countryByCode(codeOrName) ?? countries.find(({ name }) => name === codeOrName);
  return country ? countryNameFormatter(language)(country) : codeOrName;
}

/**
 * Returns a function that translates countries. The countries of the United Kingdom share one code, so they have texts
 * of their own.
 */
export function countryNameFormatter(language: LanguageService): (country: Country) => string {
  const translations = new Intl.DisplayNames(language.locale(), { type: 'region' });
  const isEnglish = language.current() === 'en';
  return ({ code, name }) => {
    if (isEnglish) return name;

    const countriesWithCode = countries.filter((country) => country.code === code);
    const hasOwnCode = countriesWithCode.length === 1;
    return hasOwnCode ? (translations.of(code) ?? name) : language.text(`countries.${name}`);
  };
}
