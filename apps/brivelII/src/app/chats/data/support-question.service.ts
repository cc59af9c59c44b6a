import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';

/** Suggests to ask the club's own administrators before somebody writes to Brivel's support. */
@Service()
export class SupportQuestionService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);

  /**
   * Returns true if the person wants to write to the support. If they prefer the administrators, it opens the list of
   * administrators.
   */
  async confirmSupportChat({ portraitSource }: Pick<Contact, 'portraitSource'>): Promise<boolean> {
    const text = (key: string) => this.language.text(`chatView.${key}`);
    const picture = portraitSource ? markup`<img src="${portraitSource}" alt="" /><br/>` : '';
    const answer = await this.alerts.ask(
      undefined,
      markup`${picture}<strong>${text('supportHeading')}</strong><br/>${text('supportMsg')}`,
      { cancel: 'Cancel', now: 'chatView.supportChatNow', admin: 'chatView.supportFindAdmin' },
    );
    if (answer === 'admin') {
      await this.navigation.navigateForward('/app/contacts/contactAdmins');
    }
    return answer === 'now';
  }
}
