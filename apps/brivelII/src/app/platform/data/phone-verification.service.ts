import { HttpClient } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { localCaptchaToken } from '@common/captcha-token';
import { Environment } from '@common/environment';
import { firstValueFrom, Observable, ReplaySubject } from 'rxjs';
import { loadExternalScript } from './external-script';

export interface SmsStatus {
  sendSuccess?: true;
  fatalError?: string;
}

interface Recaptcha {
  ready(done: () => void): void;
  render(
    element: Element,
    options: { sitekey: string; size: 'invisible'; callback(token: string): void },
  ): number;
  execute(widget: number): void;
}

/** A reply of the external service. Each request gets only some of these fields. */
interface IdentityReply {
  sessionInfo?: string;
  idToken?: string;
  recaptchaSiteKey?: string;
  error?: { message: string };
}

/** Verifies phone numbers with a code in a text message. An external service sends and checks the codes. */
@Service()
export class PhoneVerificationService {
  private readonly http = inject(HttpClient);
  private status = new ReplaySubject<SmsStatus>(1);
  private captchaToken = Promise.resolve(localCaptchaToken('phone'));
  private sessionInfo = '';

  /** Prepares for a new message, and discards the status of the previous one. */
  async smsSentListener(): Promise<void> {
    this.status = new ReplaySubject(1);
  }

  /** Proves with an invisible reCAPTCHA that a person is using the app. Its widget is added to the given element. */
  async doInvisibleRecaptcha(_number: string, elementId: string): Promise<void> {
    if (!Environment.pushMessagingConfig.apiKey) return;

    const { recaptchaSiteKey: sitekey = '' } = await this.sendRequest('GET', 'recaptchaParams');
    await loadExternalScript('https://www.google.com/recaptcha/api.js?render=explicit');
    const { grecaptcha } = globalThis as unknown as { grecaptcha: Recaptcha };
    await new Promise<void>((ready) => grecaptcha.ready(ready));
    const parent = document.getElementById(elementId) ?? document.body;
    const widgetElement = parent.appendChild(document.createElement('div'));
    this.captchaToken = new Promise((resolve) => {
      const widget = grecaptcha.render(widgetElement, { sitekey, size: 'invisible', callback: resolve });
      grecaptcha.execute(widget);
    });
  }

  async sendSms(phoneNumber: string): Promise<void> {
    try {
      const { sessionInfo = '' } = await this.sendRequest('POST', 'accounts:sendVerificationCode', {
        phoneNumber: phoneNumber.replace(/[^+\d]/g, ''),
        recaptchaToken: await this.captchaToken,
      });
      this.sessionInfo = sessionInfo;
      this.status.next({ sendSuccess: true });
    } catch (error) {
      this.status.next({ fatalError: error instanceof Error ? error.message : 'No answer' });
      throw error;
    }
  }

  getStatus(): Observable<SmsStatus> {
    return this.status;
  }

  /** Throws an error if the code is wrong. */
  async confirmVerificationCode(code: string): Promise<{ token: string }> {
    const fields = { sessionInfo: this.sessionInfo, code };
    const { idToken = '' } = await this.sendRequest('POST', 'accounts:signInWithPhoneNumber', fields);
    return { token: idToken };
  }

  private async sendRequest(method: 'GET' | 'POST', action: string, body?: object): Promise<IdentityReply> {
    const key = encodeURIComponent(Environment.pushMessagingConfig.apiKey || 'local');
    const url = `${Environment.identityHost}/v1/${action}?key=${key}`;
    const reply = await firstValueFrom(this.http.request<IdentityReply>(method, url, { body }));
    if (reply.error) throw new Error(reply.error.message);

    return reply;
  }
}
