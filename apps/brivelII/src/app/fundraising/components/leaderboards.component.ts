/*
 * Combines the club's payments, the member's rewards account and the club's settings into the
 * state of a card with two slides. The payments come from a shared service, which this component
 * subscribes for the current user and releases when it's destroyed. The rewards account is
 * requested here, at the start and whenever the app resumes. Computed signals derive the chart,
 * the leading teams and the preview from these sources, and the slides appear only when both the
 * payments and the question of the invitation are settled. The two modals receive values taken
 * from the same signals.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, DestroyRef, effect, inject, input, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AppStateService } from '@app/platform/data/app-state.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { contributionOf, sortByContribution } from '@common/leaderboard';
import { isRaisingMoney, rewardsSettingsOf } from '@common/rewards';
import { DAY_MS } from '@common/time';
import type { RewardsUser } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { FundraisingLeaderboardService } from '../data/fundraising-leaderboard.service';
import { OpenRewardsService } from '../data/open-rewards.service';
import { formatPounds, formatTarget } from '../data/pounds';
import { RewardsOfferService } from '../data/rewards-offer.service';
import { RewardsService } from '../data/rewards.service';
import { getInvolved, leaderboardModal } from '../fundraising.screens';
import { FundraisingPictureComponent } from './fundraising-picture.component';
import { LeaderboardGraphComponent } from './leaderboard-graph.component';
import { RewardsActionComponent } from './rewards-action.component';
import { TeamRanksComponent } from './team-ranks.component';

/**
 * Counted in days of fixed length, not in calendar months.
 */
const TWO_MONTHS_MS = 61 * DAY_MS;

/** Shows in the newsfeed how much the club has raised, and which teams are leading. */
@Component({
  selector: 'app-leaderboards',
  imports: [
    ionic,
    DateTimePipe,
    FundraisingPictureComponent,
    LoadingStateComponent,
    LeaderboardGraphComponent,
    NgTemplateOutlet,
    RewardsActionComponent,
    RouterLink,
    TeamRanksComponent,
    TranslatePipe,
  ],
  templateUrl: './leaderboards.component.html',
  styleUrl: './leaderboards.component.css',
})
export class LeaderboardsComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly rewardsOpener = inject(OpenRewardsService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);
  private readonly leaderboard = inject(FundraisingLeaderboardService);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly formatPounds = formatPounds;
  protected readonly formatTarget = formatTarget;
  /**
   * A phone's browser counts as mobile and the installed app as hybrid, so both must be ruled out.
   */
  private readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  /**
   * True for whatever is neither a desktop nor Android.
   */
  protected readonly isIPhone = !this.isDesktop && !this.platform.is('android');
  /**
   * `requireSync` makes Angular throw an error if the stream has no value at once. In return, the
   * type doesn't include undefined. The same holds for the payments below.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly paymentData = toSignal(this.leaderboard.paymentDataObs, { requireSync: true });
  /**
   * Undefined until the service answers, which is different from false: see `haveSlidesLoaded`.
   */
  protected readonly canTakePart = toSignal(inject(RewardsOfferService).canTakePart);
  /**
   * Stays undefined until a request succeeds. Later failures don't clear it.
   */
  protected readonly rewardsUser = signal<RewardsUser | undefined>(undefined);
  /**
   * Says that a request has finished, even if it failed, so it can be true while `rewardsUser` is
   * still undefined.
   */
  private readonly hasAskedForRewardsUser = signal(false);
  /**
   * Like `Loadable` data, but true only when all slides are known. If the first slide was added after the others, Firefox
   * would go on showing the second one.
   */
  protected readonly haveSlidesLoaded = computed(() => {
    const havePaymentsLoaded = this.leaderboard.hasLoaded();
    // A member who can't take part needs no answer about the account. An undefined `canTakePart`
    // doesn't count as a no, so the card goes on waiting.
    const isInvitationKnown = this.canTakePart() === false || this.hasAskedForRewardsUser();
    // Holds back only a successful result: with payments loaded but the invitation open, the state
    // is undefined. Any other state of the payments is passed on unchanged.
    return havePaymentsLoaded && !isInvitationKnown ? undefined : havePaymentsLoaded;
  });
  /** Whether each of the two slides shows the last six weeks. Otherwise, it shows the time since the start date. */
  protected readonly slideOneSixWeeks = signal(true);
  protected readonly slideTwoSixWeeks = signal(true);

  protected readonly rewardsSettings = computed(() => rewardsSettingsOf(this.currentClub()));
  protected readonly target = computed(() => formatTarget(this.rewardsSettings()?.target));
  /**
   * With a start 30 days ago this is true, and with one 90 days ago it's false. Without a start
   * date the difference is about zero, so the result is true.
   */
  protected readonly lessThanTwoMonths = computed(
    () => Date.now() - (this.rewardsSettings()?.fundraisingDate ?? Date.now()) < TWO_MONTHS_MS,
  );
  protected readonly graphData = computed(() => {
    // The defaults give the chart an empty list while the payments aren't there yet.
    const { recentWeeklyPayments = [], allMonthlyPayments = [] } = this.paymentData();
    return this.slideOneSixWeeks() ? recentWeeklyPayments : allMonthlyPayments;
  });
  /** The best three teams, without those that have raised nothing in this period. */
  protected readonly top3Teams = computed(() => {
    // Sorting and filtering must use the same period. The filter runs before the cut, so if only
    // two teams have raised money, the result has two entries and isn't filled up with zeros.
    const isSixWeeks = this.slideTwoSixWeeks();
    return sortByContribution(this.paymentData().paymentsByTeam ?? [], { isSixWeeks })
      .filter((team) => contributionOf(team, isSixWeeks) > 0)
      .slice(0, 3);
  });
  /**
   * Whether to show a preview. Administrators see it before the fundraising begins, while the club hasn't raised any
   * money.
   */
  protected readonly isPreview = computed(() => {
    // An empty object means that no results have arrived, so there's no preview yet. With a total
    // of 0, an administrator sees the preview until the club is raising money, and with a total of
    // 12 nobody does.
    const payments = this.paymentData();
    const hasResults = Object.keys(payments).length > 0;
    const hasRaisedNothing = hasResults && !payments.totalPayment;
    return hasRaisedNothing && !isRaisingMoney(this.rewardsSettings()) && this.rights().clubAdmin;
  });

  constructor() {
    // Runs again when the current user changes, so that the service gets the new user.
    effect(() => this.leaderboard.getSubs(this.currentUser()));
    // Loads the amounts again, because they may have changed since the last visit.
    void this.leaderboard.getPayments();
    // Follows the current user only. The account is read untracked, so that storing the answer
    // doesn't start the effect again.
    effect(() => {
      const { userAccountId } = this.currentUser();
      if (!untracked(this.rewardsUser)) {
        void this.loadRewardsUser(userAccountId);
      }
    });
    // The member may have joined in another window meanwhile.
    inject(AppStateService)
      .resumed.pipe(takeUntilDestroyed())
      .subscribe(() => void this.loadRewardsUser(this.currentUser().userAccountId));
    inject(DestroyRef).onDestroy(() => this.leaderboard.unSubs());
  }

  private async loadRewardsUser(userAccountId: number): Promise<void> {
    const request = firstValueFrom(this.rewards.getKindredUser(userAccountId));
    // Turns a failure into undefined, so callers can ignore the promise without causing an
    // unhandled rejection.
    const rewardsUser = await request.catch(() => undefined);
    // If the request fails, keep the previous answer. Without any answer, the member isn't invited to join.
    if (rewardsUser) {
      this.rewardsUser.set(rewardsUser);
    }
    // Set after a failure too. Otherwise, the slides would wait for as long as requests fail.
    this.hasAskedForRewardsUser.set(true);
  }

  /** The inputs that both modals of this card need. */
  protected readonly modalInputs = computed(() => {
    // Before the first answer both flags are false, as for a member who hasn't joined.
    const { hasKindred = false, hasKindredDesktop = false } = this.rewardsUser() ?? {};
    return {
      userHasKindred: hasKindred,
      userHasKindredDesktop: hasKindredDesktop,
      isDesktop: this.isDesktop,
      currentUser: this.currentUser(),
    };
  });

  protected retry(): void {
    this.leaderboard.retry();
  }

  protected dateChange(period: unknown, slideIndex: 0 | 1): void {
    // Any value other than this one selects the whole time since the start.
    const isSixWeeks = period === 'sixWeeks';
    if (slideIndex === 0) {
      this.slideOneSixWeeks.set(isSixWeeks);
    } else {
      this.slideTwoSixWeeks.set(isSixWeeks);
    }
  }

  protected async openModal(showSixWeeks: boolean): Promise<void> {
    // The signals are read here, so the modal gets the values from the moment of opening.
    const inputs = {
      ...this.modalInputs(),
      paymentData: this.paymentData(),
      currentClub: this.currentClub(),
      lessThanTwoMonths: this.lessThanTwoMonths(),
      showSixWeeks,
    };
    await this.modals.open(leaderboardModal, inputs);
  }

  protected async getInvolved(): Promise<void> {
    const inputs = { ...this.modalInputs(), currentClub: this.currentClub() };
    // The page behind the modal, which Ionic moves back to show the modal as a card. It's
    // undefined if there is no outlet.
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    // Ionic has this card style only in its iOS mode, so the mode is set for every platform. `as
    // const` keeps it as the literal type 'ios', not a plain string.
    const style = { mode: 'ios', presentingElement, canDismiss: true, cssClass: 'getInvolved' } as const;
    await this.modals.open(getInvolved, inputs, style);
  }

  protected async brivelRewards(): Promise<void> {
    await this.rewardsOpener.openRewards();
  }
}
