import { inject, Injector, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { closeAllModals } from './close-all-modals';

/**
 * If a person was signed out on another device, the app asks them to sign in again at most once in this time. If they
 * save something, it always asks.
 */
const SIGN_IN_QUESTION_INTERVAL_MS = 300_000;

/** Asks people whose session has ended to sign in again. */
@Service()
export class SignInAgainService {
  private readonly alerts = inject(AlertsService);
  private readonly injector = inject(Injector);

  private signInOfferedAt = 0;
  private isOfferingSignIn = false;

  /**
   * Asks the person to sign in again. `isNeeded` is true if they have written or done something, which can't be sent
   * without a sign-in. Otherwise they are only asked once in a while. If they agree, `signOut` is called.
   */
  async offerSignInAgain(message: string, isNeeded: boolean, signOut: () => Promise<void>): Promise<void> {
    const wasAskedRecently = Date.now() - this.signInOfferedAt < SIGN_IN_QUESTION_INTERVAL_MS;
    if (this.isOfferingSignIn || (wasAskedRecently && !isNeeded)) return;

    this.signInOfferedAt = Date.now();
    this.isOfferingSignIn = true;
    try {
      await this.signOutIfConfirmed(message, signOut);
    } finally {
      this.isOfferingSignIn = false;
    }
  }

  private async signOutIfConfirmed(message: string, signOut: () => Promise<void>): Promise<void> {
    const text = 'session.signInAgain';
    const isConfirmed = await this.alerts.confirm(`${text}.header`, message, `${text}.yes`);
    if (!isConfirmed) return;

    // An open form would cover the sign-in page.
    const areModalsClosed = await closeAllModals(this.injector);
    if (!areModalsClosed) return;

    this.signInOfferedAt = 0;
    await signOut();
  }
}
