import { Directive } from '@angular/core';
import type { ViewDidEnter, ViewDidLeave } from '@ionic/angular';
import { ModalScreen } from './modal.service';

/** A page that hides the alert banner at the top of the app. It can also open in a modal. */
@Directive()
export abstract class NoAlertBannerPage<Result = void>
  extends ModalScreen<Result>
  implements ViewDidEnter, ViewDidLeave
{
  private again?: ReturnType<typeof setTimeout>;

  ionViewDidEnter(): void {
    this.showBanner();
    // Hide it again, because the previous page may show it when it is closed after this one has opened.
    this.again = setTimeout(() => this.showBanner(), 2000);
  }

  ionViewDidLeave(): void {
    clearTimeout(this.again);
    document.documentElement.classList.remove('noAlertBanner');
  }

  showBanner(): void {
    document.documentElement.classList.add('noAlertBanner');
  }
}
