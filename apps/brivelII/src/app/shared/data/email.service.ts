import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import { CryptoService } from './crypto.service';

/** Sends messages from visitors of a club's public website to the club and its members. */
@Service()
export class EmailService {
  private readonly crypto = inject(CryptoService);
  private readonly http = inject(HttpService);
  private readonly humanVerification = inject(HumanVerificationService);

  /** Encrypts the id of a member or club for a public page. Returns an empty text if no key is set. */
  async getEmbedEncryptedId(id: string | number): Promise<string> {
    const key = Environment.contactEmailKey;
    return key ? this.crypto.encryptId(id, key) : '';
  }

  /** Sends a message to the club's webmaster, without waiting for the answer. */
  async qSiteContactWebMaster(
    clubCode: string,
    encryptedClubId: string,
    subject: string,
    content: string,
  ): Promise<void> {
    const recaptchaToken = await this.humanVerification.execute('ContactWebMaster');
    const fields = { x: encryptedClubId, c: clubCode, recaptchaToken, subject, content };
    void this.post('ContactWebMaster', fields);
  }

  /** Sends a message to a member, whose email address stays hidden from the sender. */
  async qSiteContactUser(clubCode: string, encryptedMemberId: string, message: object): Promise<void> {
    const recaptchaToken = await this.humanVerification.execute('ContactUser');
    const dataMap = JSON.stringify(message);
    await this.post('ContactUser', { u: encryptedMemberId, c: clubCode, recaptchaToken, dataMap });
  }

  private async post(action: string, fields: Record<string, string>): Promise<void> {
    const escapedFields = Object.entries(fields).map(([name, value]) => [name, encodeURIComponent(value)]);
    const request = this.http.brivelPost(`/brivel/Websites/${action}.do`, Object.fromEntries(escapedFields));
    await firstValueFrom(request).catch((error: unknown) => console.warn('The message was not sent', error));
  }
}
