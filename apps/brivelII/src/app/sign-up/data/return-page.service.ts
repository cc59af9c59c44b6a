import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { inAppPath } from '@app/platform/data/urls';
import { MINUTE_MS } from '@common/time';

const key = 'signInWay';
/** The time for which a code is valid. */
const QUARTER = 15 * MINUTE_MS;

/**
 * Remembers which page somebody wanted to open before they had to sign in. It is stored, because the link in the email
 * opens a new tab.
 */
@Injectable({ providedIn: 'root' })
export class ReturnPageService {
  private readonly router = inject(Router);
  private readonly storage = inject(KeyValueStorage);

  get returnUrl(): string | undefined {
    return inAppPath(this.router.routerState.snapshot.root.queryParams['returnUrl']);
  }

  async storeReturnUrl(): Promise<void> {
    const { returnUrl } = this;
    // If the device is full, the link opens the home page instead.
    await this.storage
      .set(key, JSON.stringify({ returnUrl, until: Date.now() + QUARTER }))
      .catch(() => undefined);
  }

  /** Adds the stored page to the URL, so that it opens after signing in. Then forgets the page. */
  async restoreReturnUrl(): Promise<void> {
    const { returnUrl, until = 0 } = JSON.parse((await this.storage.get(key)) ?? '{}');
    await this.storage.remove(key);
    if (!returnUrl || until < Date.now()) return;
    await this.router.navigate([], { queryParams: { returnUrl }, replaceUrl: true });
  }
}
