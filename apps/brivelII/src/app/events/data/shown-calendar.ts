import type { Signal } from '@angular/core';
import type { EventFixture } from '@common/wire/events';

/**
 * The calendar that stays visible while an event is open in the pane beside it. The calendar's page provides itself
 * under this name, so that the components in the pane can use it.
 */
export abstract class ShownCalendar {
  /** The events that the filters show, in the calendar's order. */
  abstract readonly rows: Signal<readonly EventFixture[]>;
  /** Whether the calendar is still empty because it is loading. */
  abstract readonly loading: Signal<boolean>;
  abstract readonly filtersApplied: Signal<number>;
  /** The path to an event, to which its id is added. Empty if events don't open in the pane. */
  abstract readonly eventPath: Signal<string>;
  abstract filterCal(tap: Event): Promise<void>;
  /** Missing if the person can't add events to this calendar. The form suggests `day`. */
  addEvent?(day?: number): Promise<void>;
}
