import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { deadlineText } from '../data/deadline';

/**
 * Shows the remaining time until a deadline. Pass the current time as `now` if the text has to be updated regularly.
 * The pipe isn't pure, because the text also has to change when people choose another language.
 */
@Pipe({ name: 'deadline', pure: false })
export class DeadlinePipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(moment: number | null | undefined, now?: number): string {
    return moment ? deadlineText(moment, this.language, now) : '';
  }
}
