/*
 * Builds a message from translated texts and shows it: first the reason for a field and, if an
 * audience is given, a second paragraph about who sees the answer.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';

/** Explains why the club asks for something, and who will see it. */
@Service()
export class ExplainWhyService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /**
   * `field` and `audience` are the last parts of translation keys, so each new value needs a text.
   * An empty audience leaves out the second paragraph.
   */
  async explainWhy(field: string, audience = ''): Promise<void> {
    const text = (key: string) => this.language.text(key);
    const reasonHeading = text('completeProfile.explainWhy.heading');
    const reason = text(`clubRegPage3.explainWhy.${field}`);
    let explanation = markup`<b>${reasonHeading}</b><br />${reason}`;
    if (audience) {
      const audienceHeading = text('completeProfile.explainWho.heading');
      const audienceText = text(`completeProfile.explainWho.${audience}`);
      // The first part is inserted as markup, not as a plain string, so its tags stay tags.
      explanation = markup`${explanation}<br /><br /><b>${audienceHeading}</b><br />${audienceText}`;
    }
    await this.alerts.showMessage(undefined, explanation);
  }
}
