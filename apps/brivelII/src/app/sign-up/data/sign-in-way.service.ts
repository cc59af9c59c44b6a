import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { inAppPath } from '@app/platform/data/urls';
import { MINUTE_MS } from '@common/time';

const key = 'signInWay';
/** As long as a code holds. */
const QUARTER = 15 * MINUTE_MS;

/** Where somebody was going when they had to sign in. The link in the mail opens in another tab. */
@Injectable({ providedIn: 'root' })
export class SignInWayService {
  private readonly router = inject(Router);
  private readonly storage = inject(KeyValueStorage);

  get returnUrl(): string | undefined {
    return inAppPath(this.router.routerState.snapshot.root.queryParams['returnUrl']);
  }

  async keep(): Promise<void> {
    const { returnUrl } = this;
    // On a full device the link leads home.
    await this.storage
      .set(key, JSON.stringify({ returnUrl, until: Date.now() + QUARTER }))
      .catch(() => undefined);
  }

  /** Once: this page then leads there, too. */
  async take(): Promise<void> {
    const { returnUrl, until = 0 } = JSON.parse((await this.storage.get(key)) ?? '{}');
    await this.storage.remove(key);
    if (!returnUrl || until < Date.now()) return;
    await this.router.navigate([], { queryParams: { returnUrl }, replaceUrl: true });
  }
}
