import { Component, computed, inject, input } from '@angular/core';
import { hasScore, isCricketMatch, scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { SimpleScoreService } from '../data/simple-score.service';

export interface GoalScorer {
  name: string;
  goals?: number;
}

/** The result of a match, with its goal scorers if they are known. */
@Component({
  selector: 'app-score',
  imports: [TranslatePipe],
  template: `
    <strong>{{ homeScore() }} - {{ awayScore() }}</strong>
    @if (resultInWords(); as text) {
      <p>{{ text }}</p>
    } @else if (goalScorers()?.length) {
      <ul>
        @for (scorer of goalScorers(); track $index) {
          <li>
            {{ scorer.name }}
            @if ((scorer.goals ?? 1) > 1) {
              ({{ scorer.goals }})
            }
          </li>
        }
      </ul>
    } @else if (goalsSupported()) {
      <p>{{ 'event.noScorers' | translate }}</p>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: auto 1fr;
      align-items: center;
      gap: var(--space-3);
    }
    strong {
      font: var(--kit-page);
      white-space: nowrap;
    }
    :is(p, ul) {
      color: var(--ink-soft);
      font: var(--text-small);
    }
  `,
})
export class EventScoreComponent {
  private readonly scores = inject(SimpleScoreService);

  readonly event = input.required<EventFixture>();
  readonly goalScorers = input<GoalScorer[]>();
  /** Whether goals are counted in this sport. */
  readonly goalsSupported = input(false);

  protected readonly homeScore = computed(() => scoreText(this.event().homeScore));
  protected readonly awayScore = computed(() => scoreText(this.event().awayScore));
  /** The result of a cricket match in words, because its numbers alone don't say who won. Empty for other sports. */
  protected readonly resultInWords = computed(() => {
    const isCricket = hasScore(this.event()) && isCricketMatch(this.event());
    return isCricket ? this.scores.describeResult(this.event()) : '';
  });
}
