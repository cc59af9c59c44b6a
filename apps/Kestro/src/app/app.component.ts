import { Component, inject } from '@angular/core';
import { BrowserBackService } from '@app/browser-back.service';
import { KeptPlace } from '@app/platform/data/kept-place';
import { ionic } from '@app/shared/ionic';
import { IonApp } from '@ionic/angular/ion-app';

@Component({
  selector: 'app-root',
  imports: [ionic, IonApp],
  template: '<ion-app><ion-router-outlet /></ion-app>',
})
export class CheckInAppComponent {
  constructor() {
    inject(BrowserBackService);
    new KeptPlace();
    document.getElementById('splash-screen')?.remove();
  }
}
