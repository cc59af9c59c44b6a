import type { Signal } from '@angular/core';
import type { EventFixture } from '@common/wire/events';

/** The calendar beside which a pane is open. The calendar's page provides itself to what it opens in the pane. */
export abstract class ShownCalendar {
  /** The events that the filters show, in the calendar's order. */
  abstract readonly rows: Signal<readonly EventFixture[]>;
  /** Whether the calendar is still empty because it is loading. */
  abstract readonly loading: Signal<boolean>;
  abstract readonly filtersApplied: Signal<number>;
  /** The path to an event, to which its id is added. Empty if events don't open in the pane. */
  abstract readonly path: Signal<string>;
  abstract filterCal(tap: Event): Promise<void>;
  /** Missing if the person can't add events to this calendar. */
  addEvent?(): Promise<void>;
}
