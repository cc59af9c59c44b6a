import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { QrLoginComponent } from '../components/qr-login.component';

/** The QR sign-in with an address of its own. */
@Component({
  selector: 'app-qr-login-page',
  imports: [IonContent, IonHeader, IonTitle, IonToolbar, QrLoginComponent, TranslatePipe],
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
