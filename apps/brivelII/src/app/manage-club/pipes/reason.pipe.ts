import { inject, Pipe, type PipeTransform } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';

const reasonKeys: Record<string, string> = {
  'suppress-bounce': 'bounced',
  'suppress-complaint': 'complaint',
  'suppress-unsubscribe': 'unsubscribe',
  generic: 'other',
};

/**
 * Translates the reason why an email didn't arrive. The pipe isn't pure, so that it updates when the language changes.
 */
@Pipe({ name: 'ReasonPipe', pure: false })
export class ReasonPipe implements PipeTransform {
  private readonly language = inject(LanguageService);

  transform(reason: string | undefined): string {
    if (!reason) return '';
    const key = Object.hasOwn(reasonKeys, reason) ? reasonKeys[reason] : undefined;
    return key ? this.language.text(`clubTools.mail.words.${key}`) : reason;
  }
}
