import { booleanAttribute, Component, computed, inject, input, model, output } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { calcSportCode } from '@common/events';
import { hasScore, inningsText, matchSport, outcomeOf, parseCricketScore, scoreText } from '@common/scores';
import { CRICKET } from '@common/sports';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, MatchStatistic, ResultOverride } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { applyResultChange, resultChange } from '../data/match-result';
import { matchResultForm } from '../events.screens';
import { MatchStatsListComponent } from './match-stats-list.component';
import { ResultOverrideComponent } from './result-override.component';

/** Which part of the event the panel has changed. */
export interface ScoreChange {
  prop: 'result' | 'statistics' | 'override';
}

/**
 * Shows the result of a match in a form, and lets people change it. The changes go into `event`, which the form has to
 * save.
 */
@Component({
  selector: 'app-score-holder2',
  imports: [ionic, MatchStatsListComponent, ResultOverrideComponent, TranslatePipe],
  templateUrl: './score-holder.component.html',
  styleUrl: './score-holder.component.css',
})
export class ScoreHolderComponent {
  private readonly modals = inject(ModalService);
  private readonly scores = inject(SimpleScoreService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  readonly event = model.required<EventFixture>();
  readonly currentClub = input.required<ClubRecord>();
  /** By default, this is the sport of the club or of the event's teams. */
  readonly sportCodeId = input<number>();
  readonly eventContactLabels = input<ContactLabel[]>([]);
  readonly noPhoto = input(false, { transform: booleanAttribute });
  /** Shows only the score. */
  readonly noStats = input(false, { transform: booleanAttribute });
  readonly result = input('');
  readonly scoreChange = output<ScoreChange>();
  readonly addPhotoClicked = output();

  protected readonly matchSportId = computed(() =>
    matchSport(
      this.event(),
      this.sportCodeId() ?? calcSportCode(this.currentClub(), this.eventContactLabels()),
    ),
  );
  protected readonly isCricket = computed(() => this.matchSportId() === CRICKET);
  protected readonly noScore = computed(() => !hasScore(this.event()));
  protected readonly calcResult = computed(() => this.scores.describeResult(this.event()));
  protected readonly resultCss = computed(() => outcomeOf(this.event()) ?? '');
  protected readonly override = computed(() => parseCricketScore(this.event().homeScore)?.override);
  /** The league's website writes into the notes that a match was abandoned. */
  protected readonly isAbandoned = computed(
    () => this.isCricket() && !!this.event().notes?.includes('Abandoned'),
  );
  protected readonly statistics = computed(() => this.event().statistics ?? []);

  /** The two sides with their scores. The home side comes first. In cricket, the club's own side always does. */
  protected readonly sides = computed(() => {
    const { homeFixture, opponent, title, homeScore, awayScore } = this.event();
    const theirs = opponent || title;
    const ours = this.generalUtils.getTeamsSentence(this.eventContactLabels().slice(0, 1), 'Fixture');
    const isAway = homeFixture === 'Away';
    const text = (score: typeof homeScore) =>
      this.isCricket() ? inningsText(parseCricketScore(score)) : scoreText(score);
    const overs = (score: typeof homeScore) =>
      this.isCricket() ? parseCricketScore(score)?.overs : undefined;
    const sides = [
      { name: isAway ? theirs : ours, score: text(homeScore), overs: overs(homeScore), isLocal: !isAway },
      { name: isAway ? ours : theirs, score: text(awayScore), overs: overs(awayScore), isLocal: isAway },
    ];
    return this.isCricket() && isAway ? sides.reverse() : sides;
  });

  /**
   * Opens the form for the result. `addsStat` begins a new entry in it, such as a goal, and `firstStat` opens an
   * existing one.
   */
  protected async addResult(addsStat = false, firstStat?: MatchStatistic): Promise<void> {
    const before = this.event();
    const inputs = { event: before, addsStat, firstStat };
    const result = await this.modals.open(matchResultForm, inputs, sidePanel);
    if (!result) return;

    // Somebody else may have changed the result while the form was open.
    this.event.set(applyResultChange(this.event(), resultChange(before, result)));
    const isScore = result.homeScore !== before.homeScore || result.awayScore !== before.awayScore;
    this.scoreChange.emit({ prop: isScore ? 'result' : 'statistics' });
  }

  protected updateOverideResult(override: ResultOverride | undefined): void {
    const homeScore = JSON.stringify({ ...parseCricketScore(this.event().homeScore), override });
    this.event.set({ ...this.event(), homeScore });
    this.scoreChange.emit({ prop: 'override' });
  }
}
