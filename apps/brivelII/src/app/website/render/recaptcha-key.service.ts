import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { unread } from './loaded';

/** The public key by which the message forms of a club's site tell people from machines. */
@Injectable({ providedIn: 'root' })
export class RecaptchaKeyService {
  private readonly http = inject(HttpService);

  /** By the name of a list of sites. */
  private keys?: Record<string, string>;

  /** When nobody knows it now, a preview does without; else this fails, and visitors keep the page whose forms work. */
  async getKey({ sitesData }: Pick<ClubRecord, 'sitesData'>, preview = false): Promise<string> {
    this.keys ??= await this.read().catch(() => undefined);
    if (!this.keys && !preview) throw unread('The key of the message forms');
    const list = sitesData?.setup?.recaptchaList?.toLowerCase() ?? '';
    return (this.keys && Object.hasOwn(this.keys, list) ? this.keys[list] : this.keys?.['default']) ?? '';
  }

  private async read(): Promise<Record<string, string> | undefined> {
    const address = `/brivel/data/recpatchKeys.json?dt=${Date.now()}`;
    const keys = JSON.parse(await firstValueFrom(this.http.absoluteGetText(address))) as Record<
      string,
      string
    >;
    return 'default' in keys ? keys : undefined;
  }
}
