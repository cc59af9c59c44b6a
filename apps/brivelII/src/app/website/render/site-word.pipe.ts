import { inject, Pipe, type PipeTransform } from '@angular/core';
import { SiteLanguageService } from './site-language.service';
import type { SiteWord } from './site-words';

/** Translates a text into the website's language: `{{ 'Read more' | siteWord }}`. */
@Pipe({ name: 'siteWord' })
export class SiteWordPipe implements PipeTransform {
  private readonly siteLanguage = inject(SiteLanguageService);

  transform(text: SiteWord, values?: Record<string, string | number>): string {
    return this.siteLanguage.translate(text, values);
  }
}
