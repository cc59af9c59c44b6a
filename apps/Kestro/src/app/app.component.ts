import { Component, inject } from '@angular/core';
import { NavigationEnd, NavigationError, Router } from '@angular/router';
import { FocusManager } from '@app/platform/data/focus-manager';
import { ionic } from '@app/shared/ionic';
import { BrowserBackService } from '@app/startup/browser-back.service';
import { IonApp } from '@ionic/angular/ion-app';
import { first } from 'rxjs';

@Component({
  selector: 'app-root',
  imports: [ionic, IonApp],
  template: '<ion-app><ion-router-outlet /></ion-app>',
})
export class CheckInAppComponent {
  constructor() {
    inject(BrowserBackService);
    new FocusManager();
    // Keep the splash screen until the first page is there, which may take a while on a slow connection.
    inject(Router)
      .events.pipe(first((event) => event instanceof NavigationEnd || event instanceof NavigationError))
      .subscribe(() => document.getElementById('splash-screen')?.remove());
  }
}
