import { Component, computed, inject, input, output, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { TranslatePipe } from '@ngx-translate/core';

export interface DateRange {
  /** The start of the first day. */
  startDate: number;
  /** The end of the last day. */
  endDate: number;
}

/** Two date fields for the first and the last day. */
@Component({
  selector: 'app-date-range',
  imports: [TranslatePipe],
  template: `
    <input
      type="date"
      [value]="startText()"
      [max]="endText()"
      [attr.aria-label]="'paymentCentre.from' | translate"
      (input)="changeDates($any($event.target).value, endText())"
    />
    –
    <input
      type="date"
      [value]="endText()"
      [min]="startText()"
      [attr.aria-label]="'paymentCentre.to' | translate"
      (input)="changeDates(startText(), $any($event.target).value)"
    />
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-1);
    }
    input {
      min-block-size: var(--touch);
      padding-inline: var(--space-2);
      border: 1.5px solid var(--line-strong);
      border-radius: var(--radius-control);
      background: var(--card);
      font: var(--text-small);
    }
  `,
  host: { '(focusout)': 'typedDates.set(undefined)' },
})
export class DateRangeComponent {
  private readonly dates = inject(DateTimeService);

  readonly range = input.required<DateRange>();
  readonly rangeChange = output<DateRange>();

  /**
   * The typed dates, until the user leaves the fields. While somebody types, the dates change with each key and may be
   * in the wrong order.
   */
  protected readonly typedDates = signal<{ start: string; end: string } | undefined>(undefined);
  protected readonly startText = computed(
    () => this.typedDates()?.start ?? this.formatForDateField(this.range().startDate),
  );
  protected readonly endText = computed(
    () => this.typedDates()?.end ?? this.formatForDateField(this.range().endDate),
  );

  protected changeDates(start: string, end: string): void {
    if (!start || !end) return;

    this.typedDates.set({ start, end });
    // The earlier date is always the first day.
    const [firstDay, lastDay] = [start, end].sort() as [string, string];
    this.rangeChange.emit({
      startDate: this.dates.fromISO(firstDay).startOf('day').toMillis(),
      endDate: this.dates.fromISO(lastDay).endOf('day').toMillis(),
    });
  }

  private formatForDateField(time: number): string {
    return this.dates.fromMillis(time).toISODate() ?? '';
  }
}

/** Returns the range that begins this number of days ago and ends today. */
export function getRangeOfLastDays(dates: DateTimeService, days: number): DateRange {
  const today = dates.getLocal();
  return {
    startDate: today.minus({ days }).startOf('day').toMillis(),
    endDate: today.endOf('day').toMillis(),
  };
}
