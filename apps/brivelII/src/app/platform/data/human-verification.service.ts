import { Service } from '@angular/core';
import { localCaptchaToken } from '@common/captcha-token';
import { Environment } from '@common/environment';
import { loadExternalScript } from './external-script';

interface Recaptcha {
  ready(done: () => void): void;
  execute(siteKey: string, options: { action: string }): Promise<string>;
}

/** Proves to the server with reCAPTCHA that a person is using the app. Each token is valid for one request. */
@Service()
export class HumanVerificationService {
  async execute(action: string): Promise<string> {
    const key = Environment.recaptchaSiteKey;
    if (!key) return localCaptchaToken(action);

    await loadExternalScript(`https://www.google.com/recaptcha/api.js?render=${encodeURIComponent(key)}`);
    const { grecaptcha } = globalThis as unknown as { grecaptcha: Recaptcha };
    await new Promise<void>((ready) => grecaptcha.ready(ready));
    return grecaptcha.execute(key, { action });
  }
}
