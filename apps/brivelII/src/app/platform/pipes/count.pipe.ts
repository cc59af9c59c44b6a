import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '../data/language.service';

/** Writes a number in the person's language: `members().length | count` gives "4,998". */
@Pipe({ name: 'count', pure: false })
export class CountPipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(count: number | undefined): string {
    return count === undefined ? '' : count.toLocaleString(this.language.current());
  }
}
