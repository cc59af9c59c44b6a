import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { CryptoService } from './crypto.service';

/** How visitors of the published site write to the club and its members. */
@Injectable({ providedIn: 'root' })
export class EmailService {
  private readonly crypto = inject(CryptoService);

  /** Stands for a member or a club in a published page; empty while no key is set. */
  async getEmbedEncryptedId(id: string | number): Promise<string> {
    return Environment.contactEmailKey && this.crypto.encryptId(id, Environment.contactEmailKey);
  }
}
