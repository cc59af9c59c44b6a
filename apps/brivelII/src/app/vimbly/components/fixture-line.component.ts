/*
 * Draws one match as a line with its date, teams, place, time and, on request, the score. All
 * texts are computed from the `match` input, so the line follows each new value without state of
 * its own. The parent decides through `showScore` whether the score is shown, as nothing here
 * checks that one exists.
 */
import { Component, computed, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import { scoreText } from '@common/scores';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Lists just the fields that are read here, so callers can pass a full fixture or any object with
 * the same fields.
 */
type Match = Pick<
  EventFixture,
  'opponent' | 'startDate' | 'matchTime' | 'homeFixture' | 'homeScore' | 'awayScore'
> & { teamName?: string; contactLabels?: { name: string }[] };

/** A match as it appears on a graphic, with the club's team first. */
@Component({
  selector: 'app-fixture-line',
  imports: [DateTimePipe, EventDateIconComponent, TranslatePipe],
  template: `
    <app-event-date-icon [event]="datedEvent()" />
    <div>
      <p>
        <span class="clip">{{ teamName() }} {{ 'Vimbly.builder.components.vs' | translate }}</span>
      </p>
      <h3>{{ match().opponent }}</h3>
      <p>
        @if (match().homeFixture !== 'Unknown') {
          {{ 'Vimbly.builder.components.homeAway.' + match().homeFixture | translate }},
        }
        @if (match().matchTime > 0) {
          {{ match().matchTime | dateTime: 'toFormat' : 'HH:mm' }}
        } @else {
          {{ 'Vimbly.builder.components.tbc' | translate }}
        }
      </p>
    </div>
    @if (showScore()) {
      <strong class="result">{{ score() }}</strong>
    }
  `,
  styles: `
    :host {
      inline-size: 100%;
    }
    :host(.event) {
      padding: var(--space-2) 0;
    }
    app-event-date-icon {
      zoom: 0.75;
    }
    h3 {
      margin: 0;
    }
    p > span {
      min-inline-size: 0;
    }
    .result {
      white-space: nowrap;
    }
  `,
  host: { class: 'event' },
})
export class FixtureLineComponent {
  readonly match = input.required<Match>();
  readonly showScore = input(false);

  /**
   * An explicit name wins over the first label. `||` also skips an empty name, which `??` would
   * keep.
   */
  protected readonly teamName = computed(
    () => this.match().teamName || this.match().contactLabels?.[0]?.name || '',
  );
  /**
   * Adds the event type that `Match` lacks but the date icon is given.
   */
  protected readonly datedEvent = computed(() => ({ ...this.match(), eventType: 'Fixture' as const }));
  /** The score with the club's team first. */
  protected readonly score = computed(() => {
    // Stored scores are in home and away order. With 1 for home and 3 for away, an away match
    // reads "3 – 1", while a home match or an unknown place keeps "1 – 3".
    const { homeFixture, homeScore, awayScore } = this.match();
    const scores = [scoreText(homeScore), scoreText(awayScore)];
    if (homeFixture === 'Away') {
      // Reversing in place is fine, because the array is created anew in each computation.
      scores.reverse();
    }
    return scores.join(' – ');
  });
}
