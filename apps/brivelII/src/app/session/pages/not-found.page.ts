import { Component, inject } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import type { ViewWillEnter } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { NavController } from '@ionic/angular/nav-controller';
import { storeUnknownAddress } from '../data/pending-path';

/** A page opens together with the message, so people need more time to read it. */
const TOAST_DURATION_MS = 8000;

/**
 * Opens home and shows a message if an address is unknown. The next start of the app tries the address once more,
 * without a second message.
 */
@Component({
  selector: 'app-not-found',
  imports: [IonContent, IonSpinner],
  template: '<ion-content><ion-spinner name="dots" color="primary" /></ion-content>',
  styles: 'ion-spinner { display: block; margin: 40vh auto; }',
})
export class NotFoundPage implements ViewWillEnter {
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  /** False if the app has already tried this address again after a restart. */
  private readonly isFirstAttempt = storeUnknownAddress(location.pathname + location.search);

  async ionViewWillEnter(): Promise<void> {
    console.log('Hit not found!', location.pathname);
    await this.navigation.navigateRoot('/app/dashboard');
    if (this.isFirstAttempt) {
      await this.toasts.presentToastWithOptions('session.noPage', '', undefined, TOAST_DURATION_MS);
    }
  }
}
