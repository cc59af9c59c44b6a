import { Directive } from '@angular/core';
import type { ViewDidEnter, ViewDidLeave } from '@ionic/angular';
import { ModalScreen } from './modal.service';

/** A page that hides the alert banner at the top of the app. It can also open in a modal. */
@Directive()
export abstract class NoAlertBannerPage<Result = void>
  extends ModalScreen<Result>
  implements ViewDidEnter, ViewDidLeave
{
  private hideAgainTimer?: ReturnType<typeof setTimeout>;

  ionViewDidEnter(): void {
    this.showBanner();
    // Hide the banner again, because the previous page may close only now and show it.
    this.hideAgainTimer = setTimeout(() => this.showBanner(), 2000);
  }

  ionViewDidLeave(): void {
    clearTimeout(this.hideAgainTimer);
    document.documentElement.classList.remove('noAlertBanner');
  }

  /** Hides the banner, despite the name of this method. */
  showBanner(): void {
    document.documentElement.classList.add('noAlertBanner');
  }
}
