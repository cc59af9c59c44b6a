import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { emailPortraitUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

const TEMPLATE_PATH = '/vel/templates/brivel/registration/newUser/userConfirmation';

/** The element of the template that contains the club's own text. */
const userContentPattern = /(<(\w+)[^>]*id="userContent"[^>]*>)[^]*?(<\/\2>)/;

/** Replaces the placeholders in a text that the club has written. */
const insertNames = (text: string, firstName: string, lastName: string) =>
  text.replaceAll('!{firstName}', () => firstName).replaceAll('!{lastName}', () => lastName);

/** Creates a preview of the email for new members. */
@Service()
export class WelcomeMailService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);

  /**
   * The email as the signed-in person would get it. If the template can't be loaded, it shows an error and returns
   * undefined.
   */
  async createPreview(subject: string, text: string): Promise<{ subject: string; html: string } | undefined> {
    const request = this.http.absoluteGetText(`${Environment.webHost}${TEMPLATE_PATH}`);
    const template = await firstValueFrom(request).catch(() => undefined);
    if (template === undefined) {
      void this.toasts.presentToast('regForms.noPreview');
      return undefined;
    }

    const user = this.account.getCurrentUser();
    const [, templateBody = ''] = /<body[^>]*>([^]*)<\/body>/.exec(template) ?? [];
    const emailText = insertNames(text, escapeMarkup(user.firstName), escapeMarkup(user.lastName));
    const html = templateBody
      .replace(userContentPattern, (_, startTag: string, _tagName, endTag: string) =>
        [startTag, emailText, endTag].join(''),
      )
      .replaceAll('!portraitSrc', () => escapeMarkup(emailPortraitUrl(user)));
    return { subject: insertNames(subject, user.firstName, user.lastName), html };
  }
}
