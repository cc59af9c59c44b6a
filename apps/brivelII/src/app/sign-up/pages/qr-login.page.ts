import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { QrLoginComponent } from '../components/qr-login.component';

/** The QR sign-in with an address of its own. */
@Component({
  selector: 'app-qr-login-page',
  imports: [ionic, QrLoginComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'signUp.scanQr' | translate }}</h1>
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content><app-qr-generator /></ion-content>
  `,
})
export class QrLoginPage {}
