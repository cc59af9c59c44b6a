import { Directive } from '@angular/core';
import type { ViewDidEnter, ViewDidLeave } from '@ionic/angular';
import { ModalScreen } from './modal.service';

/** A page during which the app-wide alert banner stays hidden. It may open over others as well. */
@Directive()
export abstract class NoAlertBannerPage<Result = void>
  extends ModalScreen<Result>
  implements ViewDidEnter, ViewDidLeave
{
  private again?: ReturnType<typeof setTimeout>;

  ionViewDidEnter(): void {
    this.showBanner();
    // The page that was left may take the class away after this one has come.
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
