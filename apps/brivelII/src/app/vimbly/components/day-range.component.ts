import { Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

export interface DayRange {
  from: string;
  to: string;
}

/**
 * Two date fields, with values such as "2026-06-13". A typed date is only used when the user leaves the field or
 * presses Enter, because a date with a half-typed year, such as 0002, is also valid.
 */
@Component({
  selector: 'app-day-range',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-input
      type="date"
      fill="outline"
      labelPlacement="stacked"
      [label]="'Vimbly.builder.components.events.from' | translate"
      [value]="from()"
      (keydown)="isTyping = true"
      (keydown.enter)="updateRange(first.value, last.value)"
      (ionChange)="useDateFromCalendar(first.value, last.value)"
      (ionBlur)="updateRange(first.value, last.value)"
      #first
    />
    <ion-icon name="arrow-forward" />
    <ion-input
      type="date"
      fill="outline"
      labelPlacement="stacked"
      [label]="'Vimbly.builder.components.events.to' | translate"
      [value]="to()"
      (keydown)="isTyping = true"
      (keydown.enter)="last.value = updateRange(first.value, last.value)"
      (ionChange)="useDateFromCalendar(first.value, last.value)"
      (ionBlur)="last.value = updateRange(first.value, last.value)"
      #last
    />
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr) auto minmax(0, 1fr);
      align-items: center;
      gap: var(--space-2);
    }
  `,
})
export class DayRangeComponent {
  readonly from = input('');
  readonly to = input('');
  readonly changed = output<DayRange>();

  protected isTyping = false;

  /** Handles a date that was chosen in the browser's calendar. */
  protected useDateFromCalendar(from: unknown, to: unknown): void {
    if (!this.isTyping) {
      this.updateRange(from, to);
    }
  }

  /**
   * Emits the range if it has changed, and returns its last day. If the last day is before the first, the range has
   * only one day.
   */
  protected updateRange(firstValue: unknown, lastValue: unknown): string {
    this.isTyping = false;
    const firstDay = typeof firstValue === 'string' ? firstValue : '';
    const typedLastDay = typeof lastValue === 'string' ? lastValue : '';
    const lastDay = typedLastDay < firstDay ? firstDay : typedLastDay;
    if (firstDay !== this.from() || lastDay !== this.to()) {
      this.changed.emit({ from: firstDay, to: lastDay });
    }
    return lastDay;
  }
}
