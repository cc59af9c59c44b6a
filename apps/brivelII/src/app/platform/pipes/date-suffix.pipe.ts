import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '../data/language.service';

/**
 * Adds the suffix to a day: "21st", or only "st" with `onlySuffix`. Spanish gets "21.º", or nothing with `onlySuffix`.
 */
@Pipe({ name: 'dateSuffix', pure: false })
export class DateSuffixPipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(value: number | string | undefined, onlySuffix = false): string {
    const day = parseInt(String(value));
    if (Number.isNaN(day)) return String(value ?? '');

    const isSpanish = this.language.current() === 'es';
    if (isSpanish) return onlySuffix ? '' : `${value}.º`;

    const suffix = ordinalSuffix(day);
    return onlySuffix ? suffix : value + suffix;
  }
}

/** The English suffix of a number: "st" for 1 and 21, but "th" for 11. */
function ordinalSuffix(number: number): string {
  const endsWithTeen = Math.floor((number % 100) / 10) === 1;
  if (endsWithTeen) return 'th';

  const lastDigit = number % 10;
  return { 1: 'st', 2: 'nd', 3: 'rd' }[lastDigit] ?? 'th';
}
