import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ionic } from '@app/shared/ionic';
import { FullCalendarComponent } from '../components/full-calendar.component';

/** Shown beside a calendar until an event is opened. */
@Component({
  selector: 'app-no-event-selected',
  imports: [ionic, FullCalendarComponent],
  template: `
    @if (isLarge()) {
      <ion-content [scrollY]="false"><app-full-calendar /></ion-content>
    }
  `,
  styles: `
    ion-content {
      --column: 100%;
      --padding-top: 0;
      --padding-bottom: 0;
    }
  `,
})
export class NoEventSelectedPage {
  /** Only a wide screen shows this page. */
  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
}
