import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '../data/language.service';
import { ordinalSuffix } from '../data/ordinal-suffix';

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
