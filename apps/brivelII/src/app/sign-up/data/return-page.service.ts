import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { inAppPath } from '@app/platform/data/urls';
import { MINUTE_MS } from '@common/time';

const STORAGE_KEY = 'signInWay';
/** The time for which a code is valid. */
const CODE_VALIDITY_MS = 15 * MINUTE_MS;

/**
 * Remembers which page somebody wanted to open before they had to sign in. The page is stored on the device, because the
 * link in the email with the code opens a new tab.
 */
@Service()
export class ReturnPageService {
  private readonly router = inject(Router);
  private readonly storage = inject(KeyValueStorage);

  get returnUrl(): string | undefined {
    return inAppPath(this.router.routerState.snapshot.root.queryParams['returnUrl']);
  }

  async storeReturnUrl(): Promise<void> {
    const storedPage = { returnUrl: this.returnUrl, until: Date.now() + CODE_VALIDITY_MS };
    // If the device is full, the link opens the home page instead.
    await this.storage.set(STORAGE_KEY, JSON.stringify(storedPage)).catch(() => undefined);
  }

  /** Adds the stored page to the URL, so that it opens after signing in. */
  async restoreReturnUrl(): Promise<void> {
    const storedPage = await this.storage.get(STORAGE_KEY);
    await this.storage.remove(STORAGE_KEY);
    const { returnUrl, until: expiresAt = 0 } = JSON.parse(storedPage ?? '{}');
    const isExpired = expiresAt < Date.now();
    if (returnUrl && !isExpired) {
      await this.router.navigate([], { queryParams: { returnUrl }, replaceUrl: true });
    }
  }
}
