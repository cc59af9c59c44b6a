import { inject, Injectable } from '@angular/core';
import { ClientSmsUtilsService } from '@app/platform/data/client-sms-utils.service';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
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
  private readonly http = inject(HttpService);
  private readonly human = inject(HumanVerificationService);
  private readonly sms = inject(ClientSmsUtilsService);

  /** Nothing when the server doesn't know the number. */
  async requestCode(mobileNumber: string, recaptchaToken?: string): Promise<SentToMobile | undefined> {
    const fields = new URLSearchParams({
      mobileNumber,
      emailReady: 'true',
      recaptchaToken: recaptchaToken ?? (await this.human.execute('RegisterMobile')),
      clientSendSMS: String(this.sms.clientShouldSMS),
      dec: 'none',
    });
    const answer = await firstValueFrom(this.http.absoluteGetText(`/brivel/RegisterMobile.do?${fields}`));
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
