import { inject, Injectable } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';

export interface StripeKeys {
  /** Names the product to the provider of card payments. It is no secret. */
  publishableKey: string;
  /** The same where clubs connect their accounts. */
  clientId: string;
  /** Real money moves. */
  livemode: boolean;
}

/** Decides whether payments are real, for everything that has to do with money. */
@Injectable({ providedIn: 'root' })
export class StripeService {
  /** A developer's build on a phone. */
  appIsDebug = inject(PlatformService).isDebug;
  private readonly isNative = inject(PlatformService).isNative;

  forceLive = Environment.cardPayments.forceLive;
  /** Says so whenever a payment isn't real. */
  debugAlerts = false;
  private keys = liveKeys();

  /** Decides anew, since what it depends on may have changed. */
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

  /** What requests about money send as `livemode`. */
  checkLiveMode(): boolean {
    return this.getKeys().livemode;
  }

  makeLive(): void {
    this.keys = liveKeys();
  }

  makeDev(): void {
    this.keys = { ...Environment.cardPayments.test, livemode: false };
    if (this.debugAlerts) {
      alert('calling with !livemode');
    }
  }

  /**
   * The provider's page on which a club connects its account. It sends the person back to `redirect`, which has to
   * be encoded already, and asks for the field of theirs that `userField` names.
   */
  getStripeConnectLink(redirect: string, userField: string): string {
    const { clientId } = this.getKeys();
    const query = `response_type=code&scope=read_write&client_id=${clientId}&redirect_uri=${redirect}`;
    return `${Environment.cardPayments.connectHost}/oauth/authorize?${query}&always_prompt=true&stripe_user[${userField}]`;
  }
}

const liveKeys = (): StripeKeys => ({ ...Environment.cardPayments.live, livemode: true });
