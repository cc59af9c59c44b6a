/*
 * Shows one innings of a cricket match at a time and lets the person load a newer scorecard. The
 * card starts as the one passed in, and a loaded one replaces it. The innings, totals, batting
 * figures and fall of wickets are derived from that card, so they follow by themselves. Choosing a
 * team only changes which innings is looked up. A reload asks first, then fetches, shows and
 * finally saves the new card.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { HOUR_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import type { CricketScorecard } from '@common/wire/scorecards';
import { TranslatePipe } from '@ngx-translate/core';
import { PlayCricketService } from '../data/play-cricket.service';
import { battingFigures, economyRate, sideTotal } from '../data/scorecard-figures';

/** After this time, the person can load the scorecard again. */
const REFRESH_AFTER_MS = 6 * HOUR_MS;

/** The scorecard of a cricket match, with each innings. */
@Component({
  selector: 'app-cricket-scorecard',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './cricket-scorecard.page.html',
  styleUrl: './cricket-scorecard.page.css',
})
export class CricketScorecardComponent extends ModalScreen<void> {
  private readonly leagues = inject(PlayCricketService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  readonly event = input.required<EventFixture>();
  readonly matchDetail = input.required<CricketScorecard>();

  /**
   * Writable, so that updateScorecard can replace the card. A new matchDetail from outside
   * overwrites the replacement.
   */
  protected readonly scorecardData = linkedSignal(() => this.matchDetail());
  /**
   * Holds the id as text, because statChange takes a value of unknown type: 12 and '12' both find
   * the same innings. Starts with the home team, even if it has no innings; then the lists derived
   * from the innings are empty.
   */
  protected readonly inningsToShow = linkedSignal(() => String(this.matchDetail().home_team_id));
  protected readonly innings = computed(() =>
    this.scorecardData().innings.find(
      ({ team_batting_id }) => String(team_batting_id) === this.inningsToShow(),
    ),
  );
  private readonly hasRefreshed = signal(false);
  protected readonly showRefresh = computed(() => {
    const { lastChecked } = this.event().platformData ?? {};
    // An event without lastChecked offers no refresh. A check seven hours ago does, but one
    // exactly six hours ago doesn't yet.
    const isOld = !!lastChecked && Date.now() - lastChecked > REFRESH_AFTER_MS;
    return isOld && !this.hasRefreshed();
  });
  protected readonly sides = computed(() => {
    const card = this.scorecardData();
    return [
      { id: card.home_team_id, club: card.home_club_name, team: card.home_team_name },
      { id: card.away_team_id, club: card.away_club_name, team: card.away_team_name },
    ].map((side) => ({ ...side, total: sideTotal(card, side.id) }));
  });
  protected readonly batting = computed(() => this.innings()?.bat.map(battingFigures) ?? []);
  protected readonly fallOfWickets = computed(() => {
    const { fow = [] } = this.innings() ?? {};
    // Looks only at the first entry: if its runs are an empty text, the whole list counts as
    // empty.
    return fow[0] && fow[0].runs !== '' ? fow : [];
  });
  protected readonly economy = economyRate;
  private readonly isLargeScreen = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  protected readonly headingLength = computed(() => (this.isLargeScreen() ? 'long' : 'short'));

  protected statChange(teamId: unknown): void {
    this.inningsToShow.set(String(teamId));
  }

  protected async updateScorecard(): Promise<void> {
    const isSure = await this.alerts.confirm(
      'events.scorecard.update',
      'events.scorecard.updateText',
      'event.Yes',
      'event.No',
    );
    if (!isSure) return;

    const loadScorecard = () => this.leagues.getScoredcardAPI(this.event());
    const newScorecard = await this.loader.withLoader(loadScorecard, undefined, {
      message: 'events.scorecard.fetching',
    });
    if (!newScorecard) return this.toasts.presentToast('events.scorecard.failed');

    this.scorecardData.set(newScorecard);
    // Hides the refresh button at once, whatever lastChecked the event passed in still holds.
    this.hasRefreshed.set(true);
    await this.leagues.updateAndSaveEvent(newScorecard, this.event());
  }
}
