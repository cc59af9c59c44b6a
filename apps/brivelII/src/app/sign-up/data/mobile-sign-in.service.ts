import { inject, Injectable } from '@angular/core';
import { ClientSmsUtilsService } from '@app/platform/data/client-sms-utils.service';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** How a code for a phone number was sent. */
export interface SentToMobile {
  /** "sentSms", or "sentEmail" when it went by mail. */
  action: 'sentSms' | 'sentEmail';
  clientShouldSMS: boolean;
  codeLength: number | undefined;
  /** None was sent now: one that was sent before still works. */
  sentBefore?: boolean;
}

/** Asks the server for the code that proves a phone number. */
@Injectable({ providedIn: 'root' })
export class MobileSignInService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly human = inject(HumanVerificationService);
  private readonly sms = inject(ClientSmsUtilsService);

  /**
   * Nothing when the server doesn't know the number. To who adds it to their account the code comes there; to who gets in by
   * it, where they have proven to read it.
   */
  async requestCode(
    mobileNumber: string,
    recaptchaToken?: string,
    credential = this.account.getCurrentUser().userHash,
  ): Promise<SentToMobile | undefined> {
    const fields = new URLSearchParams({
      mobileNumber,
      emailReady: 'true',
      recaptchaToken: recaptchaToken ?? (await this.human.execute('RegisterMobile')),
      clientSendSMS: String(this.sms.clientShouldSMS),
      dec: 'none',
    });
    const answer = await firstValueFrom(
      this.http.absoluteGetText(`/brivel/RegisterMobile.do?${fields}`, credential),
    );
    const clientShouldSMS = this.sms.getClientSend(answer);
    const wasSent = /"success"|previousCodeRequest|"sentEmail":true|"sentSms":true|activationCode/.test(
      answer,
    );
    if (!wasSent && !clientShouldSMS) return undefined;

    const byMail = /"(sentEmail|emailOnly)":true/.test(answer);
    return {
      action: byMail ? 'sentEmail' : 'sentSms',
      clientShouldSMS,
      codeLength: this.sms.getCodeLength(answer),
      sentBefore: answer.includes('previousCodeRequest'),
    };
  }
}
