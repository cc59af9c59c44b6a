import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';
import { createLoadingError } from './loaded';

/** Loads the reCAPTCHA key, which protects the message forms of a website from spam. */
@Service()
export class RecaptchaKeyService {
  private readonly http = inject(HttpService);

  /** The keys by name. Each club uses the key that is named in its setting `recaptchaList`, or else the default one. */
  private keys?: Record<string, string>;

  /**
   * Returns the reCAPTCHA key of the club's website. If it can't be loaded, a preview is rendered without it.
   * Publishing fails instead, because the message form wouldn't work.
   */
  async getKey({ sitesData }: Pick<ClubRecord, 'sitesData'>, preview = false): Promise<string> {
    this.keys ??= await this.loadKeys().catch(() => undefined);
    if (!this.keys) {
      if (preview) return '';
      throw createLoadingError('The key of the message forms');
    }

    const listName = sitesData?.setup?.recaptchaList?.toLowerCase() ?? '';
    const hasOwnKey = Object.hasOwn(this.keys, listName);
    return this.keys[hasOwnKey ? listName : 'default'] ?? '';
  }

  private async loadKeys(): Promise<Record<string, string> | undefined> {
    const url = `/brivel/data/recpatchKeys.json?dt=${Date.now()}`;
    const text = await firstValueFrom(this.http.absoluteGetText(url));
    const keys = JSON.parse(text) as Record<string, string>;
    return 'default' in keys ? keys : undefined;
  }
}
