import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { deadlineText } from '../data/deadline';

/**
 * How long until that moment. Pass the time it is now where the text has to follow the clock. It isn't pure, so that a
 * change of language shows at once.
 */
@Pipe({ name: 'deadline', pure: false })
export class DeadlinePipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(moment: number | null | undefined, now?: number): string {
    return moment ? deadlineText(moment, this.language, now) : '';
  }
}
