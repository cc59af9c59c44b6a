import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';

/** The public key by which the message forms of a club's site tell people from machines. */
@Injectable({ providedIn: 'root' })
export class RecaptchaKeyService {
  private readonly http = inject(HttpService);

  /** By the name of a list of sites. */
  private keys?: Record<string, string>;

  /** Fails when nobody knows it now. */
  async getKey({ sitesData }: Pick<ClubRecord, 'sitesData'>): Promise<string> {
    if (!this.keys) {
      const text = await firstValueFrom(
        this.http.absoluteGetText(`/brivel/data/recpatchKeys.json?dt=${Date.now()}`),
      );
      const keys = JSON.parse(text) as Record<string, string>;
      if (!('default' in keys)) throw new Error('The key of the message forms is missing');
      this.keys = keys;
    }
    const list = sitesData?.setup?.recaptchaList?.toLowerCase() ?? '';
    return (Object.hasOwn(this.keys, list) ? this.keys[list] : this.keys['default']) ?? '';
  }
}
