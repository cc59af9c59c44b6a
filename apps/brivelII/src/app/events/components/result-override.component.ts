import { Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { ResultOverride } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { MAX_RESULT_TEXT_LENGTH } from '../data/platform-result';

const resultsByOutcome: Record<string, ResultOverride['result'] | undefined> = {
  won: 'win',
  lost: 'lose',
  drawn: 'draw',
};

/** Lets people correct the result of a cricket match, if the scores alone give a wrong one. */
@Component({
  selector: 'app-result-override',
  imports: [ionic, TranslatePipe],
  template: `
    @if (override(); as override) {
      <ion-select
        labelPlacement="stacked"
        interface="popover"
        [label]="'events.result.outcome' | translate"
        [value]="override.result"
        (ionChange)="emitCorrection(override, { result: $event.detail.value })"
      >
        @for (result of results; track result) {
          <ion-select-option [value]="result">{{
            'events.result.outcomes.' + result | translate
          }}</ion-select-option>
        }
      </ion-select>
      <ion-input
        counter
        labelPlacement="stacked"
        [maxlength]="maxSentenceLength"
        [label]="'events.result.overview' | translate"
        [placeholder]="'events.result.explain' | translate"
        [value]="override.sentence"
        (ionInput)="emitCorrection(override, { sentence: $event.detail.value ?? '' })"
      />
      <ion-button fill="clear" size="small" (click)="overrideChange.emit(undefined)">{{
        'events.result.calculated' | translate
      }}</ion-button>
    } @else {
      <p>
        <span class="soft">{{ 'events.result.result' | translate }}</span> {{ calcResult() }}
      </p>
      <ion-button
        fill="clear"
        size="small"
        (click)="overrideChange.emit({ result: resultFromScores(), sentence: '' })"
        >{{ 'events.result.override' | translate }}</ion-button
      >
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    ion-button {
      justify-self: start;
    }
  `,
})
export class ResultOverrideComponent {
  readonly calcResult = input('');
  /** The result according to the scores: "won", "lost" or "drawn". */
  readonly outcome = input<string>();
  readonly override = input<ResultOverride>();
  readonly overrideChange = output<ResultOverride | undefined>();

  /**
   * The result with which a correction begins. It matches the scores, because some people only want to add an
   * explanation.
   */
  protected readonly resultFromScores = computed(() => resultsByOutcome[this.outcome() ?? ''] ?? 'win');
  protected readonly maxSentenceLength = MAX_RESULT_TEXT_LENGTH;
  protected readonly results: ResultOverride['result'][] = ['win', 'lose', 'draw', 'wdraw', 'ldraw', 'tie'];

  /**
   * Emits the correction without `byPlatform`, because the person has now changed it. So the league's website can't
   * overwrite it any more.
   */
  protected emitCorrection(correction: ResultOverride, changes: Partial<ResultOverride>): void {
    const correctionByPerson = { result: correction.result, sentence: correction.sentence };
    this.overrideChange.emit({ ...correctionByPerson, ...changes });
  }
}
