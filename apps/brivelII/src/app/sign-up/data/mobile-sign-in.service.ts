import { inject, Service } from '@angular/core';
import { ClientSmsUtilsService } from '@app/platform/data/client-sms-utils.service';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** These words in the server's answer mean that a code was sent, now or a moment ago. */
const SENT_PATTERN = /"success"|previousCodeRequest|"sentEmail":true|"sentSms":true|activationCode/;
const SENT_BY_EMAIL_PATTERN = /"(sentEmail|emailOnly)":true/;

/** The result of a request for a code. */
export interface SentPhoneCode {
  action: 'sentSms' | 'sentEmail';
  clientShouldSMS: boolean;
  codeLength: number | undefined;
  /** True if no new code was sent, because the previous one is still valid. */
  isPreviousCode?: boolean;
}

/** Asks the server to send a code to a phone number. */
@Service()
export class MobileSignInService {
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly smsUtils = inject(ClientSmsUtilsService);

  /**
   * Sends a code. Returns undefined if the server doesn't know the phone number. If the person is signed in, the code
   * goes to this number, to add it to their account. Otherwise it goes to a number or email address that was verified
   * before.
   */
  async requestCode(
    mobileNumber: string,
    recaptchaToken?: string,
    credential = this.account.getCurrentUser().userHash,
  ): Promise<SentPhoneCode | undefined> {
    const verifiedToken = recaptchaToken ?? (await this.humanVerification.execute('RegisterMobile'));
    const query = new URLSearchParams({
      mobileNumber,
      emailReady: 'true',
      recaptchaToken: verifiedToken,
      clientSendSMS: String(this.smsUtils.clientShouldSMS),
      dec: 'none',
    });
    const request = this.http.absoluteGetText(`/brivel/RegisterMobile.do?${query}`, credential);
    const answer = await firstValueFrom(request);
    return this.parseAnswer(answer);
  }

  private parseAnswer(answer: string): SentPhoneCode | undefined {
    const isSentByServer = SENT_PATTERN.test(answer);
    const clientShouldSMS = this.smsUtils.getClientSend(answer);
    if (!isSentByServer && !clientShouldSMS) return undefined;

    return {
      action: SENT_BY_EMAIL_PATTERN.test(answer) ? 'sentEmail' : 'sentSms',
      clientShouldSMS,
      codeLength: this.smsUtils.getCodeLength(answer),
      isPreviousCode: answer.includes('previousCodeRequest'),
    };
  }
}
