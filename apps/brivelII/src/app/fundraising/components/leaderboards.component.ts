import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, DestroyRef, effect, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import type { RewardsUser } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonSegment } from '@ionic/angular/ion-segment';
import { IonSegmentButton } from '@ionic/angular/ion-segment-button';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronForward, trophyOutline } from 'ionicons/icons';
import { firstValueFrom } from 'rxjs';
import { FundraisingLeaderboardService } from '../data/fundraising-leaderboard.service';
import { pounds, targetText } from '../data/pounds';
import { rewardsOf, RewardsService } from '../data/rewards.service';
import { getInvolved, leaderboardModal } from '../fundraising.screens';
import { LeaderboardGraphComponent } from './leaderboard-graph.component';
import { TeamRanksComponent } from './team-ranks.component';

const TWO_MONTHS = 61 * 86_400_000;

/** What the club has raised and who leads, among the posts of the newsfeed. */
@Component({
  selector: 'app-leaderboards',
  imports: [
    DateTimePipe,
    IonButton,
    IonIcon,
    IonSegment,
    IonSegmentButton,
    LeaderboardGraphComponent,
    NgTemplateOutlet,
    RouterLink,
    TeamRanksComponent,
    TranslatePipe,
  ],
  templateUrl: './leaderboards.component.html',
  styleUrl: './leaderboards.component.css',
})
export class LeaderboardsComponent {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);
  private readonly service = inject(FundraisingLeaderboardService);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly pounds = pounds;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly paymentData = toSignal(this.service.paymentDataObs, { requireSync: true });
  protected readonly member = signal<RewardsUser | undefined>(undefined);
  /** The period of each slide. */
  protected readonly slideOneSixWeeks = signal(true);
  protected readonly slideTwoSixWeeks = signal(true);

  protected readonly scheme = computed(() => rewardsOf(this.currentClub()));
  protected readonly target = computed(() => targetText(this.scheme()?.target));
  protected readonly lessThanTwoMonths = computed(
    () => Date.now() - (this.scheme()?.fundraisingDate ?? Date.now()) < TWO_MONTHS,
  );
  protected readonly graphData = computed(() => {
    const { recentWeeklyPayments = [], allMonthlyPayments = [] } = this.paymentData();
    return this.slideOneSixWeeks() ? recentWeeklyPayments : allMonthlyPayments;
  });
  /** Administrators see what it will be like. */
  protected readonly isPreview = computed(
    () => !this.paymentData().totalPayment && !!this.currentUser().voucherAdministrator,
  );

  constructor() {
    addIcons({ chevronForward, trophyOutline });
    effect(() => this.service.getSubs(this.currentUser()));
    effect(() => void this.findMember(this.currentUser().userAccountId));
    inject(DestroyRef).onDestroy(() => this.service.unSubs());
  }

  private async findMember(userAccountId: number): Promise<void> {
    if (this.member()) return;
    // Without an answer nobody is invited.
    this.member.set(await firstValueFrom(this.rewards.getKindredUser(userAccountId)).catch(() => undefined));
  }

  protected dateChange(value: unknown, slide: 0 | 1): void {
    (slide ? this.slideTwoSixWeeks : this.slideOneSixWeeks).set(value === 'sixWeeks');
  }

  protected async openModal(showSixWeeks: boolean): Promise<void> {
    const inputs = { paymentData: this.paymentData(), currentClub: this.currentClub(), showSixWeeks };
    await this.modals.open(leaderboardModal, {
      ...{ ...inputs, lessThanTwoMonths: this.lessThanTwoMonths() },
      ...this.state(),
    });
  }

  protected async getInvolved(): Promise<void> {
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    const look = { mode: 'ios', presentingElement, canDismiss: true, cssClass: 'getInvolved' } as const;
    await this.modals.open(getInvolved, { ...this.state(), currentClub: this.currentClub() }, look);
  }

  private state() {
    const { hasKindred = false, hasKindredDesktop = false } = this.member() ?? {};
    return {
      ...{ userHasKindred: hasKindred, userHasKindredDesktop: hasKindredDesktop },
      ...{ isDesktop: !this.platform.is('mobile') && !this.platform.is('hybrid') },
      currentUser: this.currentUser(),
    };
  }
}
