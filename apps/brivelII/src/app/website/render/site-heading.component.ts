import { Component, computed, inject, input } from '@angular/core';
import { SiteLanguageService } from './site-language.service';
import type { SiteWord } from './site-words';

/** The heading of a section. The text between two "*" is highlighted. */
@Component({
  selector: 'app-site-heading',
  template: `<p role="heading" aria-level="2">
    {{ textParts()[0] }}<span>{{ textParts()[1] }}</span
    >{{ textParts()[2] }}
  </p>`,
})
export class SiteHeadingComponent {
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly text = input.required<SiteWord>();
  /** Replaces "{name}" in the text. */
  readonly name = input('');

  protected readonly textParts = computed(() => {
    const text = this.siteLanguage.translate(this.text());
    return text.split('*').map((part) => part.replace('{name}', () => this.name()));
  });
}
