import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';

/** Explains why the club asks for something, and who will see it. */
@Injectable({ providedIn: 'root' })
export class ExplainWhyService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  async explainWhy(field: string, audience = ''): Promise<void> {
    const text = (key: string) => this.language.text(key);
    const why = markup`<b>${text('completeProfile.explainWhy.heading')}</b><br />${text(`clubRegPage3.explainWhy.${field}`)}`;
    const who = markup`<br /><br /><b>${text('completeProfile.explainWho.heading')}</b><br />${text(`completeProfile.explainWho.${audience}`)}`;
    await this.alerts.showMessage(undefined, audience ? markup`${why}${who}` : why);
  }
}
