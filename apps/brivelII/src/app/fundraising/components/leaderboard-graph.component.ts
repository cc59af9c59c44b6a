/*
 * Scales each bar against the highest amount, which is also printed above the chart, and writes
 * the first and last dates below it. The bars are hidden from screen readers, but these texts are
 * not.
 */
import { Component, computed, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import type { PaymentBucket } from '@common/leaderboard';
import { formatPounds } from '../data/pounds';

/** A bar chart of the amounts by week or month. */
@Component({
  selector: 'app-leaderboard-graph',
  imports: [DateTimePipe],
  template: `
    <p>{{ formatPounds(highest()) }}</p>
    <div aria-hidden="true">
      @for (bucket of graphData(); track bucket.timestamp) {
        <span [style.block-size.%]="highest() ? (bucket.total / highest()) * 100 : 0"></span>
      }
    </div>
    <p>
      <time>{{ graphData()[0]?.timestamp ?? 0 | dateTime: 'toFormat' : 'd MMM' }}</time>
      <time>{{ graphData().at(-1)?.timestamp ?? 0 | dateTime: 'toFormat' : 'd MMM' }}</time>
    </p>
  `,
  styles: `
    :host {
      display: block;
    }
    div {
      display: flex;
      align-items: end;
      gap: 6px;
      block-size: 96px;
      border-block-end: 2px solid var(--line-strong);
    }
    span {
      flex: 1;
      min-block-size: 3px;
      border-radius: 6px 6px 0 0;
      background: var(--club-first);
      box-shadow: inset 0 0 0 1.5px var(--first-edge);
    }
    p {
      display: flex;
      justify-content: space-between;
      font: var(--text-note);
    }
  `,
})
export class LeaderboardGraphComponent {
  /**
   * Must be in order of time, because the dates below come from the first and last entries.
   * Timestamps must be unique, because the bars are tracked by them.
   */
  readonly graphData = input.required<PaymentBucket[]>();
  protected readonly formatPounds = formatPounds;
  /**
   * Totals of 20, 50 and 10 give 50, and so bars of 40%, 100% and 20%. The extra 0 keeps an empty
   * list from giving -Infinity, and the template doesn't divide when the result is 0.
   */
  protected readonly highest = computed(() => Math.max(0, ...this.graphData().map(({ total }) => total)));
}
