/*
 * Draws the share of each outcome as an arc of an SVG ring and lists the counts as buttons beside
 * it. Arcs and buttons write to the same selected outcome, which decides the thick arc, the
 * pressed button and the text in the middle. New counts set the selection again. Each circle has a
 * `pathLength` of 100, so dash lengths are percentages.
 */
import { Component, computed, input, linkedSignal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { firstNonZeroOutcome, type Outcome, type ResultCounts } from '../data/season-stats';

/**
 * Sets both the order of the buttons and that of the arcs, which run clockwise from the top
 * because the styles turn the circles by -90 degrees.
 */
const order: Outcome[] = ['won', 'drawn', 'lost'];

/** The number of matches that were won, drawn and lost, as a ring and as buttons. */
@Component({
  selector: 'app-results-ring',
  imports: [TranslatePipe],
  template: `
    <svg viewBox="0 0 36 36" aria-hidden="true">
      <circle cx="18" cy="18" r="15.9" pathLength="100" class="ground" />
      @for (arc of arcs(); track arc.outcome) {
        <circle
          cx="18"
          cy="18"
          r="15.9"
          pathLength="100"
          [class]="arc.outcome"
          [class.chosen]="arc.outcome === selectedOutcome()"
          [attr.stroke-dasharray]="arc.share + ' ' + (100 - arc.share)"
          [attr.stroke-dashoffset]="-arc.from"
          (click)="selectedOutcome.set(arc.outcome)"
        />
      }
      @if (selectedOutcome(); as outcome) {
        <text x="18" y="19.5" text-anchor="middle">{{ resultCounts()[outcome] }}</text>
        <text x="18" y="25" text-anchor="middle" class="what">
          {{ 'teamPage.stats.' + outcome | translate: { count: resultCounts()[outcome] } }}
        </text>
      }
    </svg>
    <div class="counts">
      @for (outcome of order; track outcome) {
        <button
          type="button"
          [attr.aria-pressed]="outcome === selectedOutcome()"
          (click)="selectedOutcome.set(outcome)"
        >
          <span [class]="'dot ' + outcome" aria-hidden="true"></span>
          <strong>{{ resultCounts()[outcome] }}</strong>
          {{ 'teamPage.stats.' + outcome | translate: { count: resultCounts()[outcome] } }}
        </button>
      }
    </div>
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-5);
    }
    svg {
      flex: none;
      inline-size: 128px;
      transform: rotate(0);
    }
    circle {
      fill: none;
      stroke-width: 3.4;
      transform: rotate(-90deg);
      transform-origin: center;
    }
    .ground {
      stroke: var(--sunk);
    }
    circle.won {
      stroke: var(--yes);
    }
    circle.drawn {
      stroke: var(--maybe);
    }
    circle.lost {
      stroke: var(--no);
    }
    circle.chosen {
      stroke-width: 4.2;
    }
    text {
      font: 800 10px var(--font);
      fill: var(--ink);
    }
    .what {
      font: 650 4px var(--font);
      fill: var(--ink-soft);
    }
    .counts {
      flex: 1;
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      inline-size: 100%;
      min-block-size: var(--touch);
      text-align: start;
    }
    strong {
      font: var(--kit-title);
    }
    [aria-pressed='true'] {
      font-weight: 650;
    }
    .dot {
      inline-size: 12px;
      block-size: 12px;
      border-radius: 50%;
    }
    .dot.won {
      background: var(--yes);
    }
    .dot.drawn {
      background: var(--maybe);
    }
    .dot.lost {
      background: var(--no);
    }
  `,
})
export class ResultsRingComponent {
  /**
   * The arcs close the ring if won, drawn and lost add up to `played`. If they add up to less, the
   * ground circle stays visible in the rest.
   */
  readonly resultCounts = input.required<ResultCounts>();

  /**
   * Templates can reach only members of the class, not constants of the module.
   */
  protected readonly order = order;
  /**
   * Can be set by a tap, but is derived again when the counts change. Without an outcome, the
   * middle of the ring stays empty.
   */
  protected readonly selectedOutcome = linkedSignal(() => firstNonZeroOutcome(this.resultCounts()));
  /**
   * With 5 won, 2 drawn and 3 lost of 10 played, the shares are 50, 20 and 30, and the arcs begin
   * at 0, 50 and 70. The template draws the middle one with the dashes "20 80" and the offset -50,
   * which moves its start forward by half the ring.
   */
  protected readonly arcs = computed(() => {
    const counts = this.resultCounts();
    const arcs: { outcome: Outcome; share: number; from: number }[] = [];
    let from = 0;
    for (const outcome of order) {
      // An outcome without matches gets no arc. This also avoids dividing 0 by 0 when nothing has
      // been played.
      if (!counts[outcome]) continue;

      const share = (counts[outcome] / counts.played) * 100;
      arcs.push({ outcome, share, from });
      from += share;
    }
    return arcs;
  });
}
