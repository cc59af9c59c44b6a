import { Component, computed, effect, inject, input, linkedSignal, signal, viewChild } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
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
  FixtureScore,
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
  /** Begins with a new entry for something that happened. */
  readonly addsStat = input<boolean>();
  /** Begins with this entry. */
  readonly firstStat = input<MatchStatistic>();
  readonly save = input<(result: MatchResult, before: MatchResult) => Promise<boolean>>();
  /** Whether the last attempt to save has failed. */
  protected readonly unsaved = signal(false);

  private readonly stored = toSignal(
    toObservable(this.event).pipe(switchMap(({ eventFixtureId }) => this.events.getEvent(eventFixtureId))),
  );
  /** The match as it is stored, or as the form around this one has it. */
  private readonly known = computed(() => (this.save() && this.stored()) || this.event());
  private readonly edits = signal(noResultEdits);
  protected readonly draft = computed(() => applyResultEdits(this.known(), this.edits(), this.event()));
  protected readonly scoreChange = computed(() => this.edits() !== noResultEdits);
  /** The current score, if somebody else has entered another one since the person began. */
  protected readonly otherScore = computed(() => {
    const now = this.known();
    if (!('homeScore' in this.edits().fields) || this.isCricket() || !hasScore(now)) return '';
    const [before, mine] = [clubAndOpponentScores(this.event()), clubAndOpponentScores(this.draft())];
    const isOther = clubAndOpponentScores(now).some(
      (score, side) => score !== (before[side] || '0') && score !== mine[side],
    );
    return isOther ? `${scoreText(now.homeScore)} – ${scoreText(now.awayScore)}` : '';
  });
  /** The entry that is being edited. */
  protected readonly unSavedStatistic = linkedSignal(() => {
    const stat = this.firstStat();
    if (stat) return { stat, isNew: false };
    return this.addsStat() ? blank() : undefined;
  });

  private readonly statForm = viewChild(NewEditStatComponent);

  private readonly teams = computed(() => calcEvContactLabels(this.event(), this.labels() ?? []));
  protected readonly theSport = computed(() =>
    matchSport(this.draft(), calcSportCode(this.club(), this.teams())),
  );
  protected readonly isCricket = computed(() => this.theSport() === CRICKET);
  protected readonly sides = computed(() => {
    const { opponent, title, homeFixture } = this.draft();
    const theirs = opponent || title;
    const ours = this.generalUtils.getTeamsSentence(this.teams(), 'Fixture') || this.club().title;
    const [home, away] = homeFixture === 'Away' ? [theirs, ours] : [ours, theirs];
    return [
      { name: home, key: 'homeScore' as const },
      { name: away, key: 'awayScore' as const },
    ];
  });
  protected readonly calcResult = computed(() => this.scores.describeResult(this.draft()));
  protected readonly resultCss = computed(() => outcomeOf(this.draft()) ?? '');
  protected readonly override = computed(() => parseCricketScore(this.draft().homeScore)?.override);
  protected readonly fields = ['runs', 'wickets', 'overs'] as const;
  protected readonly isComplete = computed(() => hasScore(this.draft()));
  protected readonly isOvers = isOvers;
  protected readonly isSound = computed(() => {
    const { homeScore, awayScore } = this.draft();
    return [homeScore, awayScore].every((score) => isOvers(parseCricketScore(score)?.overs));
  });

  constructor() {
    super();
    // If the answer was lost but the result was saved, close the form.
    effect(() => {
      if (this.unsaved() && isDeepEqual(resultOf(this.known()), resultOf(this.draft()))) {
        void this.close();
      }
    });
  }

  protected goals(side: Side): number {
    return Number(scoreText(this.draft()[side])) || 0;
  }

  protected innings(side: Side): CricketScore {
    return parseCricketScore(this.draft()[side]) ?? {};
  }

  /** With the first goal, the match has a result, so the other side gets a zero. */
  protected setGoals(side: Side, goals: number): void {
    if (!Number.isInteger(goals) || goals < 0 || goals > 999) return;
    const { homeScore, awayScore } = this.draft();
    const known = (score: FixtureScore) => scoreText(score) || '0';
    this.change({ homeScore: known(homeScore), awayScore: known(awayScore), [side]: String(goals) });
  }

  protected setInnings(side: Side, field: 'runs' | 'wickets' | 'overs', value: unknown): void {
    const isEmpty = value === '' || value === null || value === undefined;
    this.setRecord(side, { ...this.innings(side), [field]: isEmpty ? undefined : Math.abs(Number(value)) });
  }

  protected setOverride(override: ResultOverride | undefined): void {
    this.setRecord('homeScore', { ...this.innings('homeScore'), override });
  }

  private setRecord(side: Side, record: CricketScore): void {
    this.change({ [side]: stringifyInnings(record) });
  }

  protected addStats(): void {
    this.unSavedStatistic.set(blank());
  }

  protected editStat(stat: MatchStatistic): void {
    this.unSavedStatistic.set({ stat, isNew: false });
  }

  protected statsDone(outcome: StatOutcome): void {
    const open = this.unSavedStatistic();
    this.unSavedStatistic.set(undefined);
    if (!outcome || !open) return;
    this.edits.update(({ added, removed, ...edits }) => {
      // An entry that was added in this form doesn't have to be removed from the stored match.
      const isOwn = added.includes(open.stat);
      return {
        ...edits,
        added: [...added.filter((stat) => stat !== open.stat), ...(outcome === 'delete' ? [] : [outcome])],
        removed: open.isNew || isOwn ? removed : [...removed, open.stat],
      };
    });
  }

  protected readonly done = new Task(async () => {
    if (this.draft().homeFixture === 'Unknown') {
      await this.askForSide();
    }
    await this.keep();
  });

  /** Whether there is a result to remove, because it may have been entered for the wrong match. */
  protected readonly isRemovable = computed(
    () => hasScore(this.known()) || !!this.known().statistics?.length,
  );
  /** Removes the score together with the goals, because these would still count for their players. */
  protected readonly remove = new Task(async () => {
    const text = this.known().statistics?.length ? 'removeAllText' : 'removeText';
    const isSure = await this.alerts.confirm(
      'events.result.remove',
      `events.result.${text}`,
      'events.result.removeNow',
    );
    if (!isSure) return;

    const before = resultOf(this.known());
    const fields = { homeScore: '', awayScore: '' };
    this.edits.set({ fields, before, added: [], removed: before.statistics ?? [] });
    await this.keep();
  });

  private async keep(): Promise<void> {
    const [result, edits] = [resultOf(this.draft()), this.edits()];
    this.unsaved.set(false);
    const saving = this.save()?.(result, resultOf(this.known()));
    // The event now shows the result itself.
    if (saving) {
      this.edits.set(noResultEdits);
    }
    if ((await saving) ?? true) return this.close(result);

    this.edits.set(edits);
    this.unsaved.set(true);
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
   * Stores the changed fields with the current result. In all other fields, the person sees what others enter from now
   * on.
   */
  private change(fields: ResultEdits['fields']): void {
    const [before, { homeScore, awayScore, homeFixture }] = [resultOf(this.known()), this.draft()];
    const own = { homeScore, awayScore, homeFixture, ...fields };
    this.edits.update((edits) => ({ ...edits, fields: own, before }));
  }

  private async askForSide(): Promise<void> {
    const homeFixture: HomeFixture | undefined = await this.alerts.ask(
      'events.result.homeAway.title',
      'events.result.homeAway.text',
      { Home: 'event.Home', Away: 'event.Away', cancel: 'events.result.homeAway.notNow' },
      { backdropDismiss: false },
    );
    if (homeFixture) {
      this.change(withHomeOrAway(this.draft(), homeFixture));
    }
  }
}

/** Whether the overs are valid. The digit after the point counts the balls, so 40.5 is followed by 41. */
const isOvers = (overs: CricketScore['overs'] = 0) => Math.round((Number(overs) % 1) * 100) <= 50;

const blank = () => ({ stat: { time: '' } as MatchStatistic, isNew: true });
