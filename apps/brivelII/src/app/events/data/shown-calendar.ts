import type { Signal } from '@angular/core';
import type { EventFixture } from '@common/wire/events';

/** The calendar beside which something is shown. A page provides itself as this to what opens in its pane. */
export abstract class ShownCalendar {
  /** What passes the filters, in its order. */
  abstract readonly rows: Signal<readonly EventFixture[]>;
  /** Nothing is known yet. */
  abstract readonly loading: Signal<boolean>;
  abstract readonly filtersApplied: Signal<number>;
  /** Where its events open; the id follows. Empty where they don't. */
  abstract readonly path: Signal<string>;
  abstract filterCal(tap: Event): Promise<void>;
  /** Where events can't be added there is none. */
  addEvent?(): Promise<void>;
}
