import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { IonProgressBar } from '@ionic/angular/ion-progress-bar';
import { debounceTime } from 'rxjs';
import { HttpProgress } from '../data/http-interceptors';

/** A thin progress bar at the top of the window. It appears only when requests take longer than 200 milliseconds. */
@Component({
  selector: 'app-http-progress',
  imports: [IonProgressBar],
  template: `@if (running()) {
    <ion-progress-bar type="indeterminate" aria-hidden="true" />
  }`,
  styles: `
    ion-progress-bar {
      position: fixed;
      inset: env(safe-area-inset-top) 0 auto;
      z-index: 1000;
    }
  `,
})
export class HttpProgressComponent {
  protected readonly running = toSignal(inject(HttpProgress).running.pipe(debounceTime(200)));
}
