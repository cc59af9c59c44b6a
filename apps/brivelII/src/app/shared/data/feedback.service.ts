import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { HttpService } from '@app/platform/data/http.service';
import { LanguageService } from '@app/platform/data/language.service';
import { withoutCredentials } from '@app/platform/data/urls';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

/** Sends reports to Brivel's support team, such as errors and questions. */
@Service()
export class FeedbackService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly language = inject(LanguageService);
  private readonly router = inject(Router);

  sendFeedback(subject: string, comments: string): void {
    // The person doesn't know about this report, so they don't need to know about an error either.
    this.send(subject, comments).catch(() => undefined);
  }

  /** Sends a message from a person to the support team. Throws an error if it can't be delivered. */
  async send(subject: string, comments: string): Promise<void> {
    const user = this.account.getCurrentUser();
    const isSignedIn = !!user.userAccountId;
    const userDetails = JSON.stringify(isSignedIn ? user : {}, omitSecrets);
    const fields: [name: string, value: string][] = [
      ['recipient', escape(Environment.supportAddress)],
      ['d', 'mob'],
      ['subject', encodeURIComponent(`2020.2.3: BRIVEL 24/1: ${subject}`)],
      ['order', encodeURIComponent('Corvane username,Name,email,Comments')],
      ['email', escape(Environment.contactAddress)],
      ['user-agent', escape(navigator.userAgent)],
      ['Comments', escape(comments)],
      ['getCurrentRoute', encodeURIComponent(withoutCredentials(this.router.url))],
      ['timezone', String(user.timezoneOffset ?? '')],
      ['userDetails', encodeURIComponent(userDetails)],
      ['dateTime', String(Date.now())],
    ];
    const body = fields.map(([name, value]) => `${name}=${value}`).join('&');
    const request = this.http.formPost('/servlet/EmailForm', body);
    await firstValueFrom(request, { defaultValue: '' }).catch(() => {
      throw new UserFacingError(this.language.text('platform.failed'));
    });
  }
}

/** Leaves out values that work like a password, also in the records of the person's relatives. */
function omitSecrets(fieldName: string, value: unknown): unknown {
  const isSecret = ['userHash', 'usersDirectory'].includes(fieldName);
  return isSecret ? undefined : value;
}
