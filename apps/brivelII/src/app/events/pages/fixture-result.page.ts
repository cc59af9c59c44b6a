import { Component, computed, effect, inject, input, linkedSignal, signal, viewChild } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { calcEvContactLabels, calcSportCode } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import {
  hasScore,
  matchSport,
  outcomeOf,
  parseCricketScore,
  scoreText,
  stringifyInnings,
  withHomeOrAway,
} from '@common/scores';
import { CRICKET } from '@common/sports';
import type {
  CricketScore,
  EventFixture,
  HomeFixture,
  MatchStatistic,
  ResultOverride,
} from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { MatchStatsListComponent } from '../components/match-stats-list.component';
import { NewEditStatComponent, type StatOutcome } from '../components/new-edit-stat.component';
import { ResultOverrideComponent } from '../components/result-override.component';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventRightsService } from '../data/event-rights.service';
import {
  applyResultEdits,
  clubAndOpponentScores,
  type MatchResult,
  noResultEdits,
  type ResultEdits,
  resultOf,
} from '../data/match-result';

type Side = 'homeScore' | 'awayScore';

const MAX_GOALS = 999;

/** The form for the result of a match and what happened in it. It works on a copy, and closes with the changes. */
@Component({
  selector: 'app-fixture-result',
  imports: [
    ionic,
    InvalidDirective,
    ModalHeadComponent,
    MatchStatsListComponent,
    NewEditStatComponent,
    ResultOverrideComponent,
    SelectTextDirective,
    TranslatePipe,
  ],
  templateUrl: './fixture-result.page.html',
  styleUrl: './fixture-result.page.css',
})
export class FixtureResultComponent extends FormScreen<MatchResult> {
  private readonly events = inject(EventFixtureService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly scores = inject(SimpleScoreService);
  private readonly labels = inject(EventRightsService).allLabels;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly event = input.required<EventFixture>();
  /** Whether the form begins with a new entry for something that happened, such as a goal. */
  readonly addsStat = input<boolean>();
  /** The entry with which the form begins, such as a goal that has to be corrected. */
  readonly firstStat = input<MatchStatistic>();
  readonly save = input<(result: MatchResult, before: MatchResult) => Promise<boolean>>();
  /** Whether the last attempt to save has failed. */
  protected readonly hasSaveFailed = signal(false);

  private readonly storedEvent = toSignal(
    toObservable(this.event).pipe(switchMap(({ eventFixtureId }) => this.events.getEvent(eventFixtureId))),
  );
  /** The stored match. If this form is part of the form for the whole event, it is the match as that form has it. */
  private readonly currentEvent = computed(() => (this.save() && this.storedEvent()) || this.event());
  private readonly edits = signal(noResultEdits);
  protected readonly draft = computed(() =>
    applyResultEdits(this.currentEvent(), this.edits(), this.event()),
  );
  protected readonly scoreChange = computed(() => this.edits() !== noResultEdits);
  /** The current score, if somebody else has entered another one since the person began. */
  protected readonly scoreByOthers = computed(() => {
    const currentEvent = this.currentEvent();
    const hasEnteredScore = 'homeScore' in this.edits().fields;
    if (!hasEnteredScore || this.isCricket() || !hasScore(currentEvent)) return '';

    const scoresBefore = clubAndOpponentScores(this.event());
    const enteredScores = clubAndOpponentScores(this.draft());
    const isByOthers = clubAndOpponentScores(currentEvent).some(
      (score, side) => score !== (scoresBefore[side] || '0') && score !== enteredScores[side],
    );
    if (!isByOthers) return '';
    return `${scoreText(currentEvent.homeScore)} – ${scoreText(currentEvent.awayScore)}`;
  });
  /** The entry that is being edited, such as a goal. */
  protected readonly unSavedStatistic = linkedSignal(() => {
    const firstStatistic = this.firstStat();
    if (firstStatistic) return { stat: firstStatistic, isNew: false };
    return this.addsStat() ? newStatistic() : undefined;
  });

  private readonly statForm = viewChild(NewEditStatComponent);

  private readonly teams = computed(() => calcEvContactLabels(this.event(), this.labels() ?? []));
  protected readonly theSport = computed(() =>
    matchSport(this.draft(), calcSportCode(this.club(), this.teams())),
  );
  protected readonly isCricket = computed(() => this.theSport() === CRICKET);
  protected readonly sides = computed(() => {
    const { opponent, title, homeFixture } = this.draft();
    const opponentName = opponent || title;
    const ownName = this.generalUtils.getTeamsSentence(this.teams(), 'Fixture') || this.club().title;
    const isAway = homeFixture === 'Away';
    return [
      { name: isAway ? opponentName : ownName, key: 'homeScore' as const },
      { name: isAway ? ownName : opponentName, key: 'awayScore' as const },
    ];
  });
  protected readonly calcResult = computed(() => this.scores.describeResult(this.draft()));
  protected readonly resultCss = computed(() => outcomeOf(this.draft()) ?? '');
  protected readonly override = computed(() => parseCricketScore(this.draft().homeScore)?.override);
  protected readonly cricketFields = ['runs', 'wickets', 'overs'] as const;
  protected readonly isComplete = computed(() => hasScore(this.draft()));
  protected readonly areValidOvers = areValidOvers;
  protected readonly hasValidOvers = computed(() => {
    const { homeScore, awayScore } = this.draft();
    return [homeScore, awayScore].every((score) => areValidOvers(parseCricketScore(score)?.overs));
  });

  constructor() {
    super();
    // After a lost connection, the result may have been saved although no answer arrived. Then close the form.
    effect(() => {
      if (this.hasSaveFailed() && isDeepEqual(resultOf(this.currentEvent()), resultOf(this.draft()))) {
        void this.close();
      }
    });
  }

  protected goalsOf(side: Side): number {
    return Number(scoreText(this.draft()[side])) || 0;
  }

  protected inningsOf(side: Side): CricketScore {
    return parseCricketScore(this.draft()[side]) ?? {};
  }

  /** With the first goal, the match has a result, so the other side gets a zero. */
  protected setGoals(side: Side, goals: number): void {
    const isPossible = Number.isInteger(goals) && goals >= 0 && goals <= MAX_GOALS;
    if (!isPossible) return;

    const { homeScore, awayScore } = this.draft();
    this.changeScore({
      homeScore: scoreText(homeScore) || '0',
      awayScore: scoreText(awayScore) || '0',
      [side]: String(goals),
    });
  }

  protected setInnings(side: Side, field: 'runs' | 'wickets' | 'overs', value: unknown): void {
    const isEmpty = value === '' || value === null || value === undefined;
    const figure = isEmpty ? undefined : Math.abs(Number(value));
    this.setCricketScore(side, { ...this.inningsOf(side), [field]: figure });
  }

  protected setOverride(override: ResultOverride | undefined): void {
    this.setCricketScore('homeScore', { ...this.inningsOf('homeScore'), override });
  }

  private setCricketScore(side: Side, score: CricketScore): void {
    this.changeScore({ [side]: stringifyInnings(score) });
  }

  protected addStats(): void {
    this.unSavedStatistic.set(newStatistic());
  }

  protected editStat(stat: MatchStatistic): void {
    this.unSavedStatistic.set({ stat, isNew: false });
  }

  protected statsDone(outcome: StatOutcome): void {
    const openEntry = this.unSavedStatistic();
    this.unSavedStatistic.set(undefined);
    if (!outcome || !openEntry) return;

    const { stat, isNew } = openEntry;
    this.edits.update((edits) => {
      const added = edits.added.filter((addedStat) => addedStat !== stat);
      if (outcome !== 'delete') {
        added.push(outcome);
      }
      // An entry that was added in this form doesn't have to be removed from the stored match.
      const isStored = !isNew && !edits.added.includes(stat);
      return { ...edits, added, removed: isStored ? [...edits.removed, stat] : edits.removed };
    });
  }

  protected readonly done = new Task(async () => {
    if (this.draft().homeFixture === 'Unknown') {
      await this.askHomeOrAway();
    }
    await this.saveResult();
  });

  /** Whether there is a result to remove, because it may have been entered for the wrong match. */
  protected readonly hasResultToRemove = computed(
    () => hasScore(this.currentEvent()) || !!this.currentEvent().statistics?.length,
  );
  /** Removes the score together with the goals, because these would still count for their players. */
  protected readonly remove = new Task(async () => {
    const hasStatistics = !!this.currentEvent().statistics?.length;
    const isSure = await this.alerts.confirm(
      'events.result.remove',
      hasStatistics ? 'events.result.removeAllText' : 'events.result.removeText',
      'events.result.removeNow',
    );
    if (!isSure) return;

    const before = resultOf(this.currentEvent());
    const fields = { homeScore: '', awayScore: '' };
    this.edits.set({ fields, before, added: [], removed: before.statistics ?? [] });
    await this.saveResult();
  });

  private async saveResult(): Promise<void> {
    const result = resultOf(this.draft());
    const edits = this.edits();
    const save = this.save();
    this.hasSaveFailed.set(false);
    if (!save) return this.close(result);

    const saving = save(result, resultOf(this.currentEvent()));
    // The stored match already shows the new result while it is being saved.
    this.edits.set(noResultEdits);
    const isSaved = await saving;
    if (isSaved) {
      await this.close(result);
    } else {
      this.edits.set(edits);
      this.hasSaveFailed.set(true);
    }
  }

  protected readonly hasChanges = () => this.scoreChange() || !!this.statForm()?.isChanged();

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'events.editEvent.unsavedChanges',
      'events.editEvent.areYouSure',
      'events.newEvent.multipleFixtures.yes',
    );
  }

  /**
   * Stores the changed fields together with the score as it is now. All other fields still show what other people
   * enter.
   */
  private changeScore(changes: ResultEdits['fields']): void {
    const before = resultOf(this.currentEvent());
    const { homeScore, awayScore, homeFixture } = this.draft();
    const fields = { homeScore, awayScore, homeFixture, ...changes };
    this.edits.update((edits) => ({ ...edits, fields, before }));
  }

  private async askHomeOrAway(): Promise<void> {
    const homeFixture: HomeFixture | undefined = await this.alerts.ask(
      'events.result.homeAway.title',
      'events.result.homeAway.text',
      { Home: 'event.Home', Away: 'event.Away', cancel: 'events.result.homeAway.notNow' },
      { backdropDismiss: false },
    );
    if (homeFixture) {
      this.changeScore(withHomeOrAway(this.draft(), homeFixture));
    }
  }
}

/** Whether the overs are valid. The digit after the point counts the balls, so 40.5 is followed by 41. */
const areValidOvers = (overs: CricketScore['overs'] = 0) => {
  const balls = Math.round((Number(overs) % 1) * 100);
  return balls <= 50;
};

const newStatistic = () => ({ stat: { time: '' } as MatchStatistic, isNew: true });
