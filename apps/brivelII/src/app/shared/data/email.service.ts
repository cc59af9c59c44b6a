import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { CryptoService } from './crypto.service';

/** Sends messages from visitors of a club's public website to the club and its members. */
@Injectable({ providedIn: 'root' })
export class EmailService {
  private readonly crypto = inject(CryptoService);
  private readonly http = inject(HttpService);
  private readonly human = inject(HumanVerificationService);

  /** Encrypts the id of a member or club for a public page. Returns an empty text if no key is set. */
  async getEmbedEncryptedId(id: string | number): Promise<string> {
    return Environment.contactEmailKey && this.crypto.encryptId(id, Environment.contactEmailKey);
  }

  /** Sends a message to the club's webmaster, without waiting for the answer. */
  async qSiteContactWebMaster(c: string, x: string, subject: string, content: string): Promise<void> {
    const recaptchaToken = await this.human.execute('ContactWebMaster');
    void this.post('ContactWebMaster', { x, c, recaptchaToken, subject, content });
  }

  /** Sends a message to a member, whose email address stays hidden from the sender. */
  async qSiteContactUser(c: string, u: string, fields: object): Promise<void> {
    const recaptchaToken = await this.human.execute('ContactUser');
    await this.post('ContactUser', { u, c, recaptchaToken, dataMap: JSON.stringify(fields) });
  }

  private async post(name: string, fields: Record<string, string>): Promise<void> {
    const escaped = Object.entries(fields).map(([field, value]) => [field, encodeURIComponent(value)]);
    const answer = this.http.brivelPost(`/brivel/Websites/${name}.do`, Object.fromEntries(escaped));
    await firstValueFrom(answer).catch((error: unknown) => console.warn('The message was not sent', error));
  }
}
