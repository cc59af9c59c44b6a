import { Component, computed, DestroyRef, effect, inject, input, signal } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { answersUntil } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { DeadlinePipe } from '../pipes/deadline.pipe';

const HOUR = 3_600_000;
const MINUTE = 60_000;

/** Until when members can answer. In the last hour it counts down. */
@Component({
  selector: 'app-availability-deadline',
  imports: [ionic, DateTimePipe, DeadlinePipe, TranslatePipe],
  template: `
    @if (until(); as until) {
      <ion-icon name="hourglass-outline" />
      <b>
        {{
          (event().eventType === 'Fixture' ? 'event.deadline.match' : 'event.deadline.other')
            | translate: { time: until | dateTime: 'toFormat' : format() }
        }}
      </b>
      <span class="left">
        <span class="word">{{ 'event.deadline.remaining' | translate }}</span>
        <strong>{{ until | deadline: now() }}</strong>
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
    /* Nobody answers there. */
    :host-context(.day-cal-brivel-widget) {
      display: none;
    }
    ion-icon {
      font-size: 16px;
    }
    b {
      font-weight: 700;
    }
    .left {
      margin-inline-start: auto;
      color: var(--ink-soft);
    }
    /* A card on a phone has no room for it on this line, but who can't see the line hears it. */
    @container (max-width: 420px) {
      .word {
        position: absolute;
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
  readonly event = input.required<Pick<EventFixture, 'eventType' | 'startDate' | 'responseOptions'>>();
  readonly deadlineTimestamp = input<number>();

  protected readonly until = computed(() => this.deadlineTimestamp() ?? answersUntil(this.event()));
  protected readonly now = signal(Date.now());
  /** What lies further ahead needs its day, and after a week "Fri" would be taken for the next one. */
  protected readonly format = computed(() => {
    const left = (this.until() ?? 0) - this.now();
    if (left < 12 * HOUR) return 'HH:mm';
    return left < 6 * 24 * HOUR ? 'ccc HH:mm' : 'ccc d MMM HH:mm';
  });

  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    effect(() => this.tick(this.until() ?? 0));
    inject(DestroyRef).onDestroy(() => clearTimeout(this.timer));
  }

  private tick(until: number): void {
    clearTimeout(this.timer);
    const left = until - Date.now();
    if (left <= 1000 || left >= HOUR) return;
    const pause = left > 2 * MINUTE ? MINUTE : 1000;
    this.timer = setTimeout(() => {
      this.now.set(Date.now());
      this.tick(until);
    }, pause);
  }
}
