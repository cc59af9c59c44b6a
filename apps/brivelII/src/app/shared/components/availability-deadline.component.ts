import { Component, computed, DestroyRef, effect, inject, input, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { responseDeadline } from '@common/events';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { DeadlinePipe } from '../pipes/deadline.pipe';

/** Shows until when members can reply to an event, with a countdown shortly before the deadline. */
@Component({
  selector: 'app-availability-deadline',
  imports: [ionic, DeadlinePipe, TranslatePipe],
  template: `
    @if (deadline(); as until) {
      <b>
        <ion-icon name="hourglass-outline" />
        {{
          'event.deadline.' + (event().eventType === 'Fixture' ? 'match.' : 'other.') + deadlineText().words
            | translate: { time: deadlineText().time }
        }}
      </b>
      <span class="left">
        <span class="word">{{ 'event.deadline.remaining' | translate }}</span>
        <strong>{{ until | deadline: currentTime() }}</strong>
      </span>
    }
  `,
  styles: `
    :host {
      container-type: inline-size;
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: 2px 6px;
      font: var(--text-note);
    }
    /* The calendar widget has no buttons to reply, so it needs no deadline. */
    :host-context(.day-cal-brivel-widget) {
      display: none;
    }
    b {
      display: flex;
      align-items: center;
      gap: 6px;
      font-weight: 700;
    }
    ion-icon {
      flex: none;
      font-size: 16px;
    }
    .left {
      position: relative;
      margin-inline-start: auto;
      color: var(--ink-soft);
    }
    /* On a phone, a card has no room for this word. Screen readers still read it. */
    @container (max-width: 420px) {
      .word {
        position: absolute;
        inset-inline-end: 0;
        clip-path: inset(50%);
        white-space: nowrap;
      }
    }
    strong {
      padding: 2px 7px;
      border-radius: 6px;
      background: var(--sunk);
      color: var(--ink);
      font-weight: 700;
    }
  `,
})
export class AvailabilityDeadlineComponent {
  private readonly dates = inject(DateTimeService);
  readonly event = input.required<Pick<EventFixture, 'eventType' | 'startDate' | 'responseOptions'>>();
  readonly deadlineTimestamp = input<number>();

  protected readonly deadline = computed(() => this.deadlineTimestamp() ?? responseDeadline(this.event()));
  private readonly lastTickAt = signal(0);
  protected readonly currentTime = computed(() => Math.max(this.lastTickAt(), this.dates.now()));
  /**
   * The deadline in words. A deadline in six days or more also gets a date, because "Fri" alone would mean the coming
   * Friday.
   */
  protected readonly deadlineText = computed(() => {
    const deadline = this.deadline() ?? 0;
    const distanceFromNow = Math.abs(deadline - this.currentTime());
    const isWithinSixDays = distanceFromNow < 6 * DAY_MS;

    const startOfDay = this.dates.fromMillis(deadline).startOf('day').toMillis();
    if (deadline === startOfDay) {
      // "Midnight on Friday" could mean two different nights, so write "the end of Friday" instead.
      const isTonight = deadline > this.currentTime() && distanceFromNow <= DAY_MS;
      const dayFormat = isWithinSixDays ? 'cccc' : 'ccc d MMM';
      const dayBefore = this.dates.toFormat(deadline - 1, dayFormat);
      return { words: isTonight ? 'midnight' : 'endOfDay', time: dayBefore };
    }

    // Leave out the weekday only if the deadline is near and not before today. Otherwise "22:00" could be mistaken for
    // tonight.
    const needsNoWeekday = distanceFromNow < DAY_MS / 2 && deadline >= this.dates.startOfToday();
    if (needsNoWeekday) return { words: 'hour', time: this.dates.toFormat(deadline, 'HH:mm') };

    const dayAndTimeFormat = isWithinSixDays ? 'ccc HH:mm' : 'ccc d MMM HH:mm';
    return { words: 'day', time: this.dates.toFormat(deadline, dayAndTimeFormat) };
  });

  private tickTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    effect(() => {
      this.dates.now();
      this.tickEverySecond(this.deadline() ?? 0);
    });
    inject(DestroyRef).onDestroy(() => clearTimeout(this.tickTimer));
  }

  private tickEverySecond(deadline: number): void {
    clearTimeout(this.tickTimer);
    const remainingMs = deadline - Date.now();
    // Count the seconds only in the last two minutes. Before that, an update each minute is enough.
    const countsSeconds = remainingMs > 0 && remainingMs <= 2 * MINUTE_MS;
    if (!countsSeconds) return;

    this.tickTimer = setTimeout(() => {
      this.lastTickAt.set(Date.now());
      this.tickEverySecond(deadline);
    }, 1000);
  }
}
