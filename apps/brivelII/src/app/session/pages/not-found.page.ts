import { Component, inject } from '@angular/core';
import type { ViewWillEnter } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { NavController } from '@ionic/angular/nav-controller';
import { rememberAttempt } from '../data/pending-path';

/** Leads home from an address that the app doesn't know. */
@Component({
  selector: 'app-not-found',
  imports: [IonContent, IonSpinner],
  template: '<ion-content><ion-spinner name="dots" color="primary" /></ion-content>',
  styles: 'ion-spinner { display: block; margin: 40vh auto; }',
})
export class NotFoundPage implements ViewWillEnter {
  private readonly navigation = inject(NavController);

  constructor() {
    rememberAttempt(location.pathname + location.search);
  }

  ionViewWillEnter(): void {
    console.log('Hit not found!', location.pathname);
    void this.navigation.navigateRoot('/app/dashboard');
  }
}
