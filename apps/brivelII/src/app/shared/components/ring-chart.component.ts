/*
 * Draws a ring from a list of values, with one coloured arc for each slice. The total is computed
 * from the slices and feeds both the number in the middle and the arc sizes, so everything follows
 * when the input changes. The ring and the legend dots take their colours from the same
 * index-based method, which keeps them matched. The highlight is separate state that stays unset
 * until `highlightLargestSlice` is called.
 */
import { Component, computed, input, signal } from '@angular/core';
import { CountPipe } from '@app/platform/pipes/count.pipe';
import { TranslatePipe } from '@ngx-translate/core';

export interface RingSlice {
  /** The translation key of the label. */
  name: string;
  value: number;
}

/** A ring chart with the total in the middle and a legend beside it. */
@Component({
  selector: 'app-ring-chart',
  imports: [CountPipe, TranslatePipe],
  template: `
    <div class="ring" [style.background]="ringBackground()">
      <b>{{ total() | count }}</b>
    </div>
    <ul>
      @for (slice of slices(); track slice.name; let at = $index) {
        <li [class.focused]="highlightedSlice() === slice">
          <i [style.background]="getSliceColour(at)"></i>
          <b>{{ slice.value | count }}</b> {{ slice.name | translate }}
        </li>
      }
    </ul>
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    .ring,
    .ring b {
      display: grid;
      place-items: center;
      border-radius: 50%;
    }
    .ring {
      flex: none;
      inline-size: 6rem;
      block-size: 6rem;
    }
    .ring b {
      inline-size: 4rem;
      block-size: 4rem;
      background: var(--card);
      font: var(--kit-title);
    }
    li {
      font: var(--text-small);
    }
    li.focused {
      font-weight: 650;
    }
    i {
      display: inline-block;
      inline-size: 10px;
      block-size: 10px;
      margin-inline-end: 4px;
      border-radius: 50%;
    }
  `,
})
export class RingChartComponent {
  /** The parts of the ring. The first part gets the darkest colour. */
  readonly slices = input.required<readonly RingSlice[]>();

  protected readonly highlightedSlice = signal<RingSlice | undefined>(undefined);
  protected readonly total = computed(() => this.slices().reduce((sum, { value }) => sum + value, 0));
  protected readonly ringBackground = computed(() => {
    const total = this.total();
    // Without this exit, a total of 0 would make the divisions below yield NaN and the gradient
    // invalid.
    if (!total) return 'var(--sunk)';

    let startPercent = 0;
    const colourStops = this.slices().map(({ value }, index) => {
      // Each arc starts where the previous one ended. Values 3 and 1 give "0% 75%" and "75% 100%".
      const endPercent = startPercent + (value / total) * 100;
      const colourStop = `${this.getSliceColour(index)} ${startPercent}% ${endPercent}%`;
      startPercent = endPercent;
      return colourStop;
    });
    return `conic-gradient(${colourStops.join(', ')})`;
  });

  highlightLargestSlice(): void {
    // Sorts a copy, because the order of the input decides the colours. If values tie, the earlier
    // slice wins.
    const [largestSlice] = [...this.slices()].sort((a, b) => b.value - a.value);
    const isEmpty = !largestSlice?.value;
    this.highlightedSlice.set(isEmpty ? undefined : largestSlice);
  }

  /** The first slice has the club's colour. Each further slice is lighter, and the last one is almost white. */
  protected getSliceColour(index: number): string {
    // `Math.max` avoids dividing by zero for a single slice. Three slices get steps of 40, so
    // 100%, 60% and 20%.
    const percentPerSlice = 80 / Math.max(1, this.slices().length - 1);
    const colourPercent = Math.round(100 - index * percentPerSlice);
    return `color-mix(in oklab, var(--first-text) ${colourPercent}%, white)`;
  }
}
