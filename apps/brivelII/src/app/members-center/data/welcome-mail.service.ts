import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { emailPortraitUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

const TEMPLATE_PATH = '/vel/templates/brivel/registration/newUser/userConfirmation';

/** Creates a preview of the email for new members. */
@Injectable({ providedIn: 'root' })
export class WelcomeMailService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly toasts = inject(ToastService);

  /**
   * The email as the signed-in person would get it. If the template can't be loaded, it shows an error and returns
   * undefined.
   */
  async createPreview(subject: string, text: string): Promise<{ subject: string; html: string } | undefined> {
    const answer = this.http.absoluteGetText(`${Environment.webHost}${TEMPLATE_PATH}`);
    const page = await firstValueFrom(answer).catch(() => undefined);
    if (page === undefined) {
      void this.toasts.presentToast('regForms.noPreview');
      return undefined;
    }

    const reader = this.account.getCurrentUser();
    const { firstName, lastName } = reader;
    const merge = (written: string, named: (name: string) => string) =>
      written
        .replaceAll('!{firstName}', () => named(firstName))
        .replaceAll('!{lastName}', () => named(lastName));
    const [, body = ''] = /<body[^>]*>([^]*)<\/body>/.exec(page) ?? [];
    const html = body
      .replace(/(<(\w+)[^>]*id="userContent"[^>]*>)[^]*?(<\/\2>)/, (_, start: string, _name, end: string) =>
        [start, merge(text, escapeMarkup), end].join(''),
      )
      .replaceAll('!portraitSrc', () => escapeMarkup(emailPortraitUrl(reader)));
    return { subject: merge(subject, (name) => name), html };
  }
}
