/*
 * Draws one day as a heading with its date and a card for each event, or a single card saying that
 * the day is free. It holds no state and does no filtering: the parent chooses the day, the events
 * and the path, and the event items do the rest.
 */
import { Component, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventItemComponent } from './event-item.component';

/** One day of a section's calendar, beside the list while no event is open there. */
@Component({
  selector: 'app-section-day',
  imports: [DateTimePipe, EventItemComponent, TranslatePipe],
  template: `
    <header>
      <strong>{{ date() | dateTime: 'toFormat' : 'dd' }}</strong>
      <h2>{{ date() | dateTime: 'toFormat' : 'cccc' }}</h2>
      <p>{{ date() | dateTime: 'toFormat' : "LLLL ''yy" }}</p>
    </header>
    @for (event of events(); track event.eventFixtureId) {
      <app-event-item class="card list" [eventAt]="event" [path]="path()" />
    } @empty {
      <p class="card">{{ 'events.section.freeDay' | translate }}</p>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 728px);
      justify-content: center;
      align-content: start;
      gap: var(--space-3);
      padding: var(--space-4);
    }
    header {
      display: grid;
      grid-template-columns: auto 1fr;
      column-gap: var(--space-3);
      align-items: center;
    }
    strong {
      grid-row: span 2;
      font: var(--kit-score);
    }
    h2 {
      align-self: end;
      font: var(--kit-title);
    }
    header p {
      align-self: start;
      color: var(--ink-soft);
    }
    :is(h2, header p)::first-letter {
      text-transform: uppercase;
    }
  `,
})
export class SectionDayComponent {
  /**
   * Used only for the heading, which splits it into three parts, such as "09", "Saturday" and
   * "March '24".
   */
  readonly date = input.required<number>();
  /**
   * The parent must pass just the events of `date`, in the order in which they should appear.
   * Their ids have to be unique, because the list is tracked by them.
   */
  readonly events = input.required<readonly EventFixture[]>();
  /** Where they open; the id follows. */
  readonly path = input.required<string>();
}
