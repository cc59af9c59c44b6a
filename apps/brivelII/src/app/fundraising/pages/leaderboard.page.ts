/*
 * Turns the payment figures that the opener hands in into a total, a progress bar, a graph and the
 * team ranks. `isSixWeeks` picks the period: the total, the graph data and the start date are
 * computed from it, and the progress from the total, so a change of segment redraws them together.
 * `canTakePart` decides whether the footer appears. Its button leads either to the rewards or to
 * the `getInvolved` screen, and both ways close this modal first.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { type LeaderboardPayments, DEFAULT_TARGET } from '@common/leaderboard';
import { rewardsSettingsOf } from '@common/rewards';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { LeaderboardGraphComponent } from '../components/leaderboard-graph.component';
import { RewardsActionComponent } from '../components/rewards-action.component';
import { TeamRanksComponent } from '../components/team-ranks.component';
import { OpenRewardsService } from '../data/open-rewards.service';
import { formatPounds, formatTarget } from '../data/pounds';
import { RewardsOfferService } from '../data/rewards-offer.service';
import { getInvolved } from '../fundraising.screens';

/** Shows how much the club has raised, over time and by team. */
@Component({
  selector: 'app-leaderboards-modal',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    LeaderboardGraphComponent,
    RewardsActionComponent,
    TeamRanksComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="'leaderboard.title' | translate" />
    <ion-content>
      <section>
        <h2 class="head"><ion-icon name="trophy-outline" />{{ 'leaderboard.total' | translate }}</h2>
        <ion-segment
          [value]="isSixWeeks() ? 'sixWeeks' : 'allTime'"
          [class.onlySixWeeks]="lessThanTwoMonths()"
          (ionChange)="dateChange($event.detail.value)"
        >
          <ion-segment-button value="sixWeeks">{{ 'leaderboard.sixWeeks' | translate }}</ion-segment-button>
          @if (!lessThanTwoMonths()) {
            <ion-segment-button value="allTime">{{ 'leaderboard.allTime' | translate }}</ion-segment-button>
          }
        </ion-segment>
        <div class="card">
          <p class="sum">{{ formatPounds(total()) }}</p>
          <p>{{ 'leaderboard.target' | translate }} {{ target() }}</p>
          <div class="way"><span [style.inline-size.%]="progress()"></span></div>
          @if (startDate(); as time) {
            <p class="soft">
              {{ 'rewards.since' | translate }} {{ time | dateTime: 'toFormat' : 'd MMM, yy' }}
            </p>
          }
          @if (graphData().length) {
            <app-leaderboard-graph [graphData]="graphData()" />
          }
        </div>
      </section>
      @if (paymentData().paymentsByTeam; as teams) {
        @if (teams.length) {
          <section>
            <h2 class="head">{{ 'leaderboard.teams' | translate }}</h2>
            <div class="card">
              <app-team-ranks [teams]="teams" [showSixWeeks]="isSixWeeks()" />
            </div>
          </section>
        }
      }
    </ion-content>
    @if (canTakePart()) {
      <ion-footer>
        <ion-toolbar>
          <app-rewards-action
            [isDesktop]="isDesktop()"
            [userHasKindred]="userHasKindred()"
            [userHasKindredDesktop]="userHasKindredDesktop()"
            (clicked)="userHasKindred() ? brivelRewards() : getInvolved()"
          />
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .card {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-2);
    }
    .sum {
      font: var(--kit-score);
    }
    .way {
      block-size: 12px;
      border-radius: var(--radius-round);
      background: var(--sunk);
      overflow: hidden;
    }
    .way span {
      display: block;
      block-size: 100%;
      background: var(--club-first);
    }
  `,
})
export class LeaderboardsModalComponent extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly rewardsOpener = inject(OpenRewardsService);

  /**
   * Any field may be missing. The computed signals below then fall back to 0 or an empty list, and
   * the template leaves out the section for teams.
   */
  readonly paymentData = input.required<Partial<LeaderboardPayments>>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  readonly showSixWeeks = input.required<boolean>();
  /**
   * Hides the button for all time. The period itself still comes from `showSixWeeks`.
   */
  readonly lessThanTwoMonths = input.required<boolean>();
  readonly isDesktop = input.required<boolean>();
  readonly userHasKindred = input.required<boolean>();
  readonly userHasKindredDesktop = input.required<boolean>();

  /**
   * Undefined until the service gives its first answer, so the footer stays hidden until then.
   */
  protected readonly canTakePart = toSignal(inject(RewardsOfferService).canTakePart);
  protected readonly formatPounds = formatPounds;
  /**
   * Starts with the value of the input, but can be written, which `dateChange` needs. If the input
   * changes later, its new value replaces the user's choice.
   */
  protected readonly isSixWeeks = linkedSignal(() => this.showSixWeeks());
  protected readonly target = computed(() => formatTarget(rewardsSettingsOf(this.currentClub())?.target));
  /**
   * The defaults stand in for missing sums. With only `totalPayment: 480`, the total is 480 for
   * all time and 0 for the six weeks.
   */
  protected readonly total = computed(() => {
    const { lastSixWeeksPayment = 0, totalPayment = 0 } = this.paymentData();
    return this.isSixWeeks() ? lastSixWeeksPayment : totalPayment;
  });
  /** How much of the target has been reached, in per cent. */
  protected readonly progress = computed(() => {
    // With `||`, a target of 0 is replaced by the default as well, so the division below never has
    // a saved 0 as its divisor.
    const target = rewardsSettingsOf(this.currentClub())?.target || DEFAULT_TARGET;
    // A total of 150 with a target of 600 gives 25. A total of 900 would give 150, and is cut to
    // 100 so that the bar doesn't outgrow its track.
    return Math.min(100, (this.total() / target) * 100);
  });
  /**
   * The six weeks are drawn with one point a week, and all time with one point a month. If the
   * list is empty, the template draws no graph.
   */
  protected readonly graphData = computed(() => {
    const { recentWeeklyPayments = [], allMonthlyPayments = [] } = this.paymentData();
    return this.isSixWeeks() ? recentWeeklyPayments : allMonthlyPayments;
  });
  /**
   * For the six weeks, the first point of the graph counts as the start, so the weekly payments
   * have to begin with the oldest. Without a point or a saved date this is undefined, and the
   * template leaves the line out.
   */
  protected readonly startDate = computed(() => {
    if (this.isSixWeeks()) return this.graphData()[0]?.timestamp;
    return rewardsSettingsOf(this.currentClub())?.fundraisingDate;
  });

  /**
   * Any value other than "sixWeeks" selects all time, even undefined.
   */
  protected dateChange(period: unknown): void {
    this.isSixWeeks.set(period === 'sixWeeks');
  }

  /**
   * Waits until this modal is closed, so the rewards don't open on top of it.
   */
  protected async brivelRewards(): Promise<void> {
    await this.close();
    await this.rewardsOpener.openRewards();
  }

  protected async getInvolved(): Promise<void> {
    await this.close();
    const inputs = {
      isDesktop: this.isDesktop(),
      userHasKindred: this.userHasKindred(),
      userHasKindredDesktop: this.userHasKindredDesktop(),
      currentUser: this.currentUser(),
      currentClub: this.currentClub(),
    };
    // Ionic's iOS style shows a modal as a card in front of its presenting element. This modal is
    // closed by now, so the outlet of the tabs takes that part.
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const style = { mode: 'ios', presentingElement, canDismiss: true, cssClass: 'getInvolved' } as const;
    await this.modals.open(getInvolved, inputs, style);
  }
}
