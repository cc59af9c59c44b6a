import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { EventItemComponent } from '../components/event-item.component';
import { byDay } from '../data/month-weeks';
import type { ShownCalendar } from '../data/shown-calendar';

/** All that takes place on a day which has no room for it in a month. */
@Component({
  selector: 'app-calendar-day',
  imports: [ionic, DateTimePipe, EventItemComponent, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>
            <strong>{{ date() | dateTime: 'toFormat' : 'dd' }}</strong>
            {{ date() | dateTime: 'toFormat' : 'cccc' }}
            <small>{{ date() | dateTime: 'toFormat' : "LLLL ''yy" }}</small>
          </h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button [attr.aria-label]="'Close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close-outline" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <section>
        @for (event of events(); track event.eventFixtureId) {
          <app-event-item class="card list" noImage [eventAt]="event" [path]="calendar().path()" />
        }
      </section>
    </ion-content>
  `,
  styles: `
    small {
      color: var(--ink-soft);
      font: var(--text-body);
    }
  `,
})
export class CalendarDayPage extends LinkedModalScreen {
  private readonly dates = inject(DateTimeService);

  readonly calendar = input.required<ShownCalendar>();
  readonly date = input.required<number>();

  protected readonly events = computed(() => {
    const day = this.dates.fromMillis(this.date()).toISODate() ?? '';
    return byDay(this.calendar().rows(), this.dates).get(day) ?? [];
  });

  constructor() {
    super();
  }
}
