import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClubService } from '@app/session/data/club.service';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { calcEvContactLabels, calcSportCode } from '@common/events';
import { CRICKET, cricketScore, hasScore, outcomeOf, scoreText } from '@common/scores';
import type {
  CricketScore,
  EventFixture,
  FixtureScore,
  HomeFixture,
  MatchStatistic,
  ResultOverride,
} from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { MatchStatsListComponent } from '../components/match-stats-list.component';
import { NewEditStatComponent, type StatOutcome } from '../components/new-edit-stat.component';
import { ResultOverrideComponent } from '../components/result-override.component';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventRightsService } from '../data/event-rights.service';
import { byMinute } from '../data/match-statistics';

/** What the modal changes of a match. */
export type FixtureResult = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture' | 'statistics'>;

type Side = 'homeScore' | 'awayScore';

/** How a match ended, and what happened in it. Works on a copy; closes with what is to be saved. */
@Component({
  selector: 'app-fixture-result',
  imports: [
    ionic,
    MatchStatsListComponent,
    NewEditStatComponent,
    ResultOverrideComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  templateUrl: './fixture-result.page.html',
  styleUrl: './fixture-result.page.css',
})
export class FixtureResultComponent extends ModalScreen<FixtureResult> {
  private readonly alerts = inject(AlertsService);
  private readonly utils = inject(EventFixtureUtilsService);
  private readonly texts = inject(GeneralUtilsService);
  private readonly scores = inject(SimpleScoreService);
  private readonly labels = inject(EventRightsService).allLabels;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly event = input.required<EventFixture>();
  /** Begins with a new entry of what happened. */
  readonly addsStat = input<boolean>();
  /** Begins with this one. */
  readonly firstStat = input<MatchStatistic>();

  protected readonly draft = linkedSignal(() => structuredClone(this.event()));
  protected readonly scoreChange = signal(false);
  /** The entry in the form, and its place in the list; a new one has none. */
  protected readonly unSavedStatistic = linkedSignal(() => {
    const [first, statistics = []] = [this.firstStat(), this.event().statistics];
    if (first) return { stat: first, place: statistics.indexOf(first) };
    return this.addsStat() ? blank() : undefined;
  });

  private readonly teams = computed(() => calcEvContactLabels(this.event(), this.labels() ?? []));
  protected readonly theSport = computed(() => calcSportCode(this.club(), this.teams()));
  protected readonly isCricket = computed(() => this.theSport() === CRICKET);
  protected readonly sides = computed(() => {
    const { opponent, homeFixture } = this.draft();
    const ours = this.texts.getTeamsSentence(this.teams(), 'Fixture') || this.club().title;
    const [home, away] = homeFixture === 'Away' ? [opponent, ours] : [ours, opponent];
    return [
      { name: home, key: 'homeScore' as const },
      { name: away, key: 'awayScore' as const },
    ];
  });
  protected readonly calcResult = computed(() => this.scores.sentence(this.draft(), this.theSport()));
  protected readonly resultCss = computed(() => outcomeOf(this.draft(), this.theSport()) ?? '');
  protected readonly override = computed(() => cricketScore(this.draft().homeScore)?.override);
  protected readonly fields = ['runs', 'wickets', 'overs'] as const;
  protected readonly isComplete = computed(() => hasScore(this.draft()));

  constructor() {
    super();
  }

  protected goals(side: Side): number {
    return Number(scoreText(this.draft()[side]) || 0);
  }

  protected innings(side: Side): CricketScore {
    return cricketScore(this.draft()[side]) ?? {};
  }

  /** The first goal makes it a result: then the other side has scored none so far. */
  protected setGoals(side: Side, goals: number): void {
    if (!Number.isInteger(goals) || goals < 0 || goals > 999) return;
    const { homeScore, awayScore } = this.draft();
    const known = (score: FixtureScore) => scoreText(score) || '0';
    this.change({ homeScore: known(homeScore), awayScore: known(awayScore), [side]: String(goals) });
  }

  protected setInnings(side: Side, field: 'runs' | 'wickets' | 'overs', value: unknown): void {
    const number = value === '' || value === null || value === undefined ? undefined : Number(value);
    this.setRecord(side, { ...this.innings(side), [field]: number });
  }

  protected setOverride(override: ResultOverride | undefined): void {
    this.setRecord('homeScore', { ...this.innings('homeScore'), override });
  }

  private setRecord(side: Side, record: CricketScore): void {
    this.change({ [side]: JSON.stringify(record) });
  }

  protected addStats(): void {
    this.unSavedStatistic.set(blank());
  }

  protected editStat(stat: MatchStatistic): void {
    this.unSavedStatistic.set({ stat, place: this.draft().statistics?.indexOf(stat) ?? -1 });
  }

  protected statsDone(outcome: StatOutcome): void {
    const place = this.unSavedStatistic()?.place ?? -1;
    this.unSavedStatistic.set(undefined);
    if (!outcome) return;
    const others = (this.draft().statistics ?? []).filter((_, index) => index !== place);
    this.change({ statistics: byMinute(outcome === 'delete' ? others : [...others, outcome]) });
  }

  protected async done(): Promise<void> {
    if (this.draft().homeFixture === 'Unknown') await this.askForSide();
    const { homeScore, awayScore, homeFixture, statistics } = this.draft();
    await this.close({ homeScore, awayScore, homeFixture, statistics });
  }

  private change(fields: Partial<EventFixture>): void {
    this.draft.update((draft) => ({ ...draft, ...fields }));
    this.scoreChange.set(true);
  }

  private async askForSide(): Promise<void> {
    const alert = await this.alerts.create({
      header: 'events.result.homeAway.title',
      message: 'events.result.homeAway.text',
      buttons: [
        { text: 'event.Home', role: 'Home' },
        { text: 'event.Away', role: 'Away' },
        { text: 'events.result.homeAway.notNow', role: 'Unknown' },
      ],
      backdropDismiss: false,
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    if (role === 'Home' || role === 'Away') this.change({ homeFixture: role satisfies HomeFixture });
  }
}

const blank = () => ({ stat: { time: '' } as MatchStatistic, place: -1 });
