/*
 * Shows a member what they and the club have raised, and leads them through the activation.
 * Loading waits for the club, then fetches the user and the summary together and fills two
 * signals, from which the percentage and the activation state are derived. Activation happens
 * outside this page, so the data are loaded again when the app resumes, and once more after a
 * delay if the user comes from the partner's page.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AppStateService } from '@app/platform/data/app-state.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { rewardsSettingsOf } from '@common/rewards';
import { wait } from '@common/wait';
import type { RewardsUser } from '@common/wire/fundraising';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { FundsCardComponent } from '../components/funds-card.component';
import { RetailerTilesComponent } from '../components/retailer-tiles.component';
import { RewardButtonComponent } from '../components/reward-button.component';
import { RewardCardComponent } from '../components/reward-card.component';
import { RewardTransactionsComponent } from '../components/reward-transactions.component';
import { type RewardAmount, rewardAmount, rewardPercentage } from '../data/reward-amount';
import { RewardsOfferService } from '../data/rewards-offer.service';
import { RewardsUserIdService } from '../data/rewards-user-id.service';
import { RewardsService, rewardsUserId } from '../data/rewards.service';
import { androidRewards, popularRetailers, rewardsInstallPopover } from '../fundraising.screens';

/** How long the server needs until it knows that somebody has activated the rewards. */
const ACTIVATION_DELAY_MS = 3000;

/** Shows how much the user and the club have raised, and how to activate the rewards. */
@Component({
  selector: 'app-rewards',
  imports: [
    ionic,
    ModalHeadComponent,
    FundsCardComponent,
    NgTemplateOutlet,
    RetailerTilesComponent,
    RewardButtonComponent,
    RewardCardComponent,
    RewardTransactionsComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './rewards.page.html',
  styleUrl: './rewards.page.css',
})
export class RewardsPage extends ModalScreen<void> implements OnInit {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly device = inject(PlatformService);
  private readonly rewardsUserIds = inject(RewardsUserIdService);
  private readonly modals = inject(ModalService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly platform = inject(Platform);
  private readonly rewards = inject(RewardsService);

  /**
   * Whether the user has come back from the partner's page after activating the rewards. The server may not know it
   * yet.
   */
  readonly fromActivate = input(false);

  /**
   * Both checks are needed: 'mobile' covers phone browsers, and 'hybrid' covers the installed app.
   */
  protected readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  protected readonly learnMore = Environment.rewards.learnMore;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });

  protected readonly areRewardsLive = computed(() => !!rewardsSettingsOf(this.currentClub())?.live);
  /**
   * There is no requireSync here, so this is undefined until the service has answered. The
   * template must treat that like a no.
   */
  protected readonly canTakePart = toSignal(inject(RewardsOfferService).canTakePart);
  /**
   * Undefined until the first successful load. activationState reports this as 'unknown', so that
   * a user isn't called inactive too early.
   */
  private readonly rewardsUser = signal<RewardsUser | undefined>(undefined);
  protected readonly rewardAmount = signal<RewardAmount | undefined>(undefined);
  /**
   * Inside the function, rewardPercentage is the imported function and not this field, which would
   * need "this". The result is 0 until an amount is loaded.
   */
  protected readonly rewardPercentage = computed(() => {
    const amount = this.rewardAmount();
    return amount ? rewardPercentage(amount) : 0;
  });
  /**
   * Derived from both the loaded user and the current club, so switching clubs changes the state
   * without a new request. A user who activated the rewards for club A sees 'active' there, and
   * 'wrongClub' after switching to club B.
   */
  protected readonly activationState = computed(() => {
    const user = this.rewardsUser();
    if (!user) return 'unknown';
    if (!user.hasKindred) return 'inactive';
    const isForCurrentClub = user.dravoVoucherId === this.currentClub().dravoVoucherId;
    return isForCurrentClub ? 'active' : 'wrongClub';
  });

  protected readonly loadRewards = new Task(async () => {
    // If the app was opened on this page, the club may still be loading.
    const club = await firstValueFrom(this.account.clubService.currentClubChanges);
    // The summary counts from the club's start date. Without one it starts now.
    const startDate = rewardsSettingsOf(club)?.fundraisingDate ?? Date.now();
    // Both requests run at the same time, since neither needs the other's answer. If one fails,
    // neither signal is set, and the page keeps what it showed before.
    const [user, summary] = await Promise.all([
      firstValueFrom(this.rewards.getKindredUser(this.currentUser().userAccountId)),
      firstValueFrom(this.rewards.getManagerSummary(startDate)),
    ]);
    // Gives the full month name and the year. It is handed over as a function, so that
    // rewardAmount needs no date service of its own.
    const monthOf = (time: number) => this.dates.toFormat(time, 'LLLL yyyy');
    this.rewardAmount.set(rewardAmount(user, summary, club, monthOf));
    this.rewardsUser.set(user);
  });

  /**
   * takeUntilDestroyed without an argument works only in an injection context, so the subscription
   * is made here and not in ngOnInit. The filter lets only the return to the app through, not the
   * moment of leaving it.
   */
  constructor() {
    super();
    // The user installs the extension in another window, so the data are loaded again when they return.
    inject(AppStateService)
      .paused.pipe(
        filter((paused) => !paused),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.loadRewards.run());
  }

  /**
   * Inputs aren't set yet in the constructor, so fromActivate is read here. After the delay, the
   * data are loaded again only if the state isn't 'active' by then, because another load, such as
   * the one on resuming, may have brought it already.
   */
  async ngOnInit(): Promise<void> {
    if (!this.fromActivate()) return;
    await wait(ACTIVATION_DELAY_MS);
    if (this.activationState() !== 'active') {
      await this.loadRewards.run();
    }
  }

  /** Asks whether the user has already activated the rewards, and activates them if not. */
  protected async installPop(event: Event): Promise<void> {
    // Resolves when the popover closes. Without a yes, nothing is activated.
    const wantsToActivate = await this.modals.open(rewardsInstallPopover, {}, { openedBy: event });
    if (wantsToActivate) {
      await this.activateBrivelRewards();
    }
  }

  /** On Android, the user activates the rewards in the phone's settings. Others do it on the partner's page. */
  protected async activateBrivelRewards(): Promise<void> {
    const { userAccountId } = this.currentUser();
    const { dravoVoucherId } = this.currentClub();
    // Both checks are awaited one after the other, before either way of activating opens. If one
    // of them fails, neither the Android settings nor the partner's page is opened.
    await this.rewardsUserIds.checkRewardsUserId(userAccountId, dravoVoucherId);
    await this.rewardsUserIds.checkRewardsUserAttribute(userAccountId, dravoVoucherId);
    if (this.device.name === 'android') {
      await this.openAndroidSettings();
      return;
    }

    // The id is built from the account and the club's voucher, so the activation belongs to this
    // user and this club. activationState later compares the same voucher.
    const userId = rewardsUserId(userAccountId, dravoVoucherId);
    await this.browser.openUrl(`${Environment.rewards.activate}?user=${userId}`);
  }

  private async openAndroidSettings(): Promise<void> {
    // An explanation comes first, and the phone's accessibility settings open only if the user
    // agrees to continue.
    const wantsToContinue = await this.modals.open(androidRewards, {});
    if (wantsToContinue) {
      await this.rewardsUserIds.openAccessibilitySettings();
    }
  }

  protected async seeAllRetailers(): Promise<void> {
    await this.modals.open(popularRetailers, {});
  }
}
