import { inject, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';

export interface StripeKeys {
  /** Identifies Brivel to the payment provider. This key is public. */
  publishableKey: string;
  /** Identifies Brivel when a club connects its account with the provider. */
  clientId: string;
  /** Whether payments move real money. */
  livemode: boolean;
}

/** Decides for the whole app whether payments are real or only tests. */
@Service()
export class StripeService {
  /** Whether this is a developer's build on a phone. */
  appIsDebug = inject(PlatformService).isDebug;
  private readonly isNative = inject(PlatformService).isNative;

  forceLive = Environment.cardPayments.forceLive;
  /** Shows an alert whenever the app switches to test payments. */
  debugAlerts = false;
  private keys = getLiveKeys();

  /** Decides again between real and test payments. Call this after changing `appIsDebug` or `forceLive`. */
  makeChecks(): void {
    const isDebug = this.isNative ? this.appIsDebug : location.host === Environment.cardPayments.debugHost;
    if (isDebug && !this.forceLive) {
      this.makeDev();
    } else {
      this.makeLive();
    }
  }

  getKeys(): StripeKeys {
    this.makeChecks();
    return this.keys;
  }

  /** Whether payments are real, for the field `livemode` of requests. */
  checkLiveMode(): boolean {
    return this.getKeys().livemode;
  }

  makeLive(): void {
    this.keys = getLiveKeys();
  }

  makeDev(): void {
    this.keys = { ...Environment.cardPayments.test, livemode: false };
    if (this.debugAlerts) {
      alert('calling with !livemode');
    }
  }

  /**
   * The link to the provider's page where a club connects its account. The user then returns to `redirect`, which has
   * to be URL-encoded. `userField` names a field about the user that the page asks for.
   */
  getStripeConnectLink(redirect: string, userField: string): string {
    const { clientId } = this.getKeys();
    const query = `response_type=code&scope=read_write&client_id=${clientId}&redirect_uri=${redirect}`;
    return `${Environment.cardPayments.connectHost}/oauth/authorize?${query}&always_prompt=true&stripe_user[${userField}]`;
  }
}

const getLiveKeys = (): StripeKeys => ({ ...Environment.cardPayments.live, livemode: true });
