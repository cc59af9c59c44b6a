/*
 * Frames the QR code for signing in with a translated title and a back button. The page holds no
 * sign-in logic: the embedded generator gets no inputs and reports nothing back, so leaving is the
 * only action handled here.
 */
import { Component, inject } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { QrLoginComponent } from '../components/qr-login.component';

/** A page with the QR code for signing in. */
@Component({
  selector: 'app-qr-login-page',
  imports: [ionic, QrLoginComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-buttons slot="start">
          <ion-button [attr.aria-label]="'Back' | translate" (click)="goBack()">
            <ion-icon slot="icon-only" name="chevron-back" />
          </ion-button>
        </ion-buttons>
        <ion-title>
          <h1>{{ 'signUp.scanQr' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content><app-qr-generator /></ion-content>
  `,
  styles: `
    /* Centres the title above the content, regardless of the width of the back button. */
    ion-title {
      padding-inline-end: var(--touch);
      text-align: center;
    }
  `,
})
export class QrLoginPage {
  private readonly navigation = inject(NavController);

  /** Returns to the other ways to sign in, for people without a phone at hand. */
  protected async goBack(): Promise<void> {
    // Goes to a fixed page instead of one step back in the history, so the button also works if
    // this page was the first one opened.
    await this.navigation.navigateBack('/welcome');
  }
}
