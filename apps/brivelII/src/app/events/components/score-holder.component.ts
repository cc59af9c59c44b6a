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

  protected readonly matchSportId = computed(() => {
    const defaultSportId = calcSportCode(this.currentClub(), this.eventContactLabels());
    return matchSport(this.event(), this.sportCodeId() ?? defaultSportId);
  });
  protected readonly isCricket = computed(() => this.matchSportId() === CRICKET);
  protected readonly noScore = computed(() => !hasScore(this.event()));
  protected readonly calcResult = computed(() => this.scores.describeResult(this.event()));
  protected readonly resultCss = computed(() => outcomeOf(this.event()) ?? '');
  protected readonly override = computed(() => parseCricketScore(this.event().homeScore)?.override);
  /** The league's website writes into the notes that a match was abandoned. */
  protected readonly isAbandoned = computed(() => {
    const isNotedAsAbandoned = !!this.event().notes?.includes('Abandoned');
    return this.isCricket() && isNotedAsAbandoned;
  });
  protected readonly statistics = computed(() => this.event().statistics ?? []);

  /** The two sides with their scores. The home side comes first. In cricket, the club's own side always does. */
  protected readonly sides = computed(() => {
    const { homeFixture, opponent, title, homeScore, awayScore } = this.event();
    const opponentName = opponent || title;
    const teamName = this.generalUtils.getTeamsSentence(this.eventContactLabels().slice(0, 1), 'Fixture');
    const isAway = homeFixture === 'Away';
    const homeSide = {
      name: isAway ? opponentName : teamName,
      ...this.describeScore(homeScore),
      isLocal: !isAway,
    };
    const awaySide = {
      name: isAway ? teamName : opponentName,
      ...this.describeScore(awayScore),
      isLocal: isAway,
    };
    const startsWithAwaySide = this.isCricket() && isAway;
    return startsWithAwaySide ? [awaySide, homeSide] : [homeSide, awaySide];
  });

  private describeScore(score: EventFixture['homeScore']): { score: string; overs?: string | number } {
    if (!this.isCricket()) return { score: scoreText(score) };

    const innings = parseCricketScore(score);
    return { score: inningsText(innings), overs: innings?.overs };
  }

  /**
   * Opens the form for the result. `addsStat` begins a new entry in it, such as a goal, and `firstStat` opens an
   * existing one.
   */
  protected async addResult(addsStat = false, firstStat?: MatchStatistic): Promise<void> {
    const previousEvent = this.event();
    const inputs = { event: previousEvent, addsStat, firstStat };
    const newResult = await this.modals.open(matchResultForm, inputs, sidePanel);
    if (!newResult) return;

    const change = resultChange(previousEvent, newResult);
    // Somebody else may have changed the result while the form was open, so apply the change to the current event.
    this.event.set(applyResultChange(this.event(), change));
    const isScoreChanged =
      newResult.homeScore !== previousEvent.homeScore || newResult.awayScore !== previousEvent.awayScore;
    this.scoreChange.emit({ prop: isScoreChanged ? 'result' : 'statistics' });
  }

  protected updateOverideResult(override: ResultOverride | undefined): void {
    const event = this.event();
    const cricketScore = { ...parseCricketScore(event.homeScore), override };
    this.event.set({ ...event, homeScore: JSON.stringify(cricketScore) });
    this.scoreChange.emit({ prop: 'override' });
  }
}
