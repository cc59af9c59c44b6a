import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '../data/language.service';

/** `members().length | count`: 4998 as "4,998", or however the person's language writes it. */
@Pipe({ name: 'count', pure: false })
export class CountPipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(count: number | undefined): string {
    return count === undefined ? '' : count.toLocaleString(this.language.current());
  }
}
