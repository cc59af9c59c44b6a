/*
 * Drives the administrators' page for a club's rewards, or for its lottery if the route says so.
 * Each entry subscribes to the current club, and showClub clears the old data, waits for the
 * currency, fills the form and chooses the first step. From there the step signal leads through
 * settings and invitation to the dashboard, while the loaded results feed the sums, the member
 * list and the ids to invite. After waiting, showClub and loadResults compare club codes, so that
 * a slow answer for one club doesn't end up under another.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router, RouterLink } from '@angular/router';
import { ClubCurrencyService } from '@app/payments/accounts/data/club-currency.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { StepDirective } from '@app/shared/directives/step.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { type ModalStyle, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { rewardsSettingsOf } from '@common/rewards';
import type { RewardsPartnerData } from '@common/wire/fundraising';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import type { Subscription } from 'rxjs';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';
import { PopularRetailersComponent } from '../components/popular-retailers.component';
import { RetailerTilesComponent } from '../components/retailer-tiles.component';
import { RewardButtonComponent } from '../components/reward-button.component';
import { RewardsPayoutsComponent } from '../components/rewards-payouts.component';
import { RewardsUsersComponent } from '../components/rewards-users.component';
import type { UsersSegment } from '../data/club-rewards';
import { type FundraisingResults, ClubRewardsService } from '../data/club-rewards.service';
import { formatPounds, formatTarget } from '../data/pounds';
import { RewardsPromptsService } from '../data/rewards-prompts.service';
import { lotteryUpload, popularRetailers, rewardsPayouts, rewardsUsersList } from '../fundraising.screens';

/** Lets administrators set up the rewards, invite members and see the results. */
@Component({
  selector: 'app-rewards-admin',
  imports: [
    ionic,
    ClubCrestComponent,
    DateTimePipe,
    FundraisingPictureComponent,
    LoadingStateComponent,
    NgTemplateOutlet,
    NumberInputComponent,
    PopularRetailersComponent,
    RetailerTilesComponent,
    RewardButtonComponent,
    RewardsPayoutsComponent,
    RewardsUsersComponent,
    RouterLink,
    StandardHeaderComponent,
    StepDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './rewards-admin.page.html',
  styleUrl: './rewards-admin.page.css',
})
export class RewardsAdminPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly currency = inject(ClubCurrencyService);
  private readonly dates = inject(DateTimeService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly prompts = inject(RewardsPromptsService);
  private readonly route = inject(ActivatedRoute);
  private readonly clubRewards = inject(ClubRewardsService);
  private readonly toasts = inject(ToastService);

  /**
   * Read once from the route's data. It decides which results are loaded and how amountOnTheWay
   * adds up, and it makes the page open directly on the dashboard.
   */
  protected readonly isLottery = !!this.route.snapshot.data['isLottery'];
  protected readonly links = Environment.rewards;
  protected readonly formatPounds = formatPounds;
  protected readonly formatTarget = formatTarget;
  /**
   * With requireSync, toSignal throws if the source has no value at once. In return the signal
   * doesn't start as undefined, so openFirstStep can branch on it directly.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly rewardsSettings = computed(() => rewardsSettingsOf(this.currentClub()));

  /**
   * Stays undefined until showClub has the currency and has picked a step. In 'settings' and
   * 'prompt' the user writes, so showClub avoids resetting the page during these two.
   */
  protected readonly step = signal<'intro' | 'settings' | 'prompt' | 'dashboard' | undefined>(undefined);
  /**
   * Holds the function that leads back, or undefined if there is no way back. Only changeSettings
   * sets a function; showClub, showPromptStep and showPayouts clear it.
   */
  protected readonly goToPreviousStep = signal<(() => void) | undefined>(undefined);
  protected readonly sidePane = signal<'payouts' | 'users' | 'retailers'>('payouts');
  protected readonly showUsersSegment = signal<UsersSegment>('active_users');
  protected readonly selectAndSend = signal(false);
  /** The ids of the members who will get the invitation. The selection stays until the page is closed. */
  protected readonly selectedIds = signal<ReadonlySet<number>>(new Set());

  protected readonly boostToggled = signal(true);
  protected readonly hasTarget = signal(false);
  /**
   * The target in major units, while targetAmountStr holds minor units as text: a target of 25
   * gives 25 here and "2500" there. fillForm sets both, but amountChanged sets only this one,
   * which is the one that readSettings saves.
   */
  protected readonly targetAmount = signal(0);
  protected readonly targetAmountStr = signal('0');
  /** The start date as "yyyy-MM-dd", or an empty text to start now. */
  protected readonly targetDate = signal('');
  protected readonly promptText = signal('');

  protected readonly results = signal<FundraisingResults | undefined>(undefined);
  protected readonly rewardsUsers = computed(() => this.results()?.rewardsUsers);
  /**
   * Undefined while no results are loaded, but an empty array if there is nobody left to invite.
   * saveNotificationText relies on this difference to know whether it must load first.
   */
  protected readonly promptIds = computed(() =>
    this.rewardsUsers()?.notUsingMembers.map(({ userAccountId }) => userAccountId),
  );
  /** The money that is still with the shops, because members may return what they have bought. */
  protected readonly amountWithShops = computed(() => {
    // Without results, the defaults give an empty list and a sum of 0. Only payoutMonths count
    // here, whereas amountOnTheWay also includes completeMonths.
    const { payoutMonths = [] } = this.results() ?? {};
    return payoutMonths.reduce((sum, { pending }) => sum + pending, 0);
  });
  protected readonly amountOnTheWay = computed(() => {
    const { payoutMonths = [], payoutLottery = [], completeMonths = [] } = this.results() ?? {};
    // For a lottery, the unpaid rest of each payout counts: totals of 50 and 30, with 20 and 30
    // already paid, give 30 + 0 = 30.
    if (this.isLottery) return payoutLottery.reduce((sum, { total, paid }) => sum + total - paid, 0);

    const purchaseMonths = [...payoutMonths, ...completeMonths];
    // The pending money is left out, as amountWithShops shows it. A payout month with 10 approved
    // and 5 settled, and a complete month with 0 approved and 20 settled, give 35.
    return purchaseMonths.reduce((sum, { approved, settled }) => sum + approved + settled, 0);
  });
  private clubSubscription?: Subscription;
  private lastSettingsRequest?: number;
  /** The code of the club whose data the page shows. */
  private shownClubCode = '';

  /**
   * Fetches the results of the club that is current at the start. If the service returns nothing,
   * the earlier results stay. Setting the signal also updates the sums, the members and promptIds,
   * which are all derived from it.
   */
  protected readonly loadResults = new Task(async () => {
    const club = this.currentClub();
    const results = await this.clubRewards.loadResults(club, this.isLottery);
    // If the user switches from club A to club B during the request, this is false, and A's
    // members and sums don't appear under B.
    const isStillCurrent = club.club === this.currentClub().club;
    if (results && isStillCurrent) {
      this.results.set(results);
    }
  });

  /**
   * Ionic keeps a page alive while another one lies on top of it, and calls this whenever the page
   * is shown again. The subscription is renewed here and ended in ionViewWillLeave, so that a
   * hidden page doesn't react to a change of club. The DestroyRef is passed along because this
   * hook runs outside an injection context.
   */
  ionViewDidEnter(): void {
    this.clubSubscription?.unsubscribe();
    this.clubSubscription = this.account.clubService.currentClubChanges
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((club) => void this.showClub(club));
  }

  ionViewWillLeave(): void {
    this.clubSubscription?.unsubscribe();
  }

  private async showClub(club: ClubRecord): Promise<void> {
    // Must run on every call, before the early return, because it also remembers the request as
    // handled.
    const opensSettings = this.isNewSettingsRequest();
    const isWriting = this.step() === 'settings' || this.step() === 'prompt';
    const isSameClub = club.club === this.shownClubCode;
    // If the user returns from another page, the text that they were writing stays.
    if (isWriting && isSameClub && !opensSettings) return;

    // Set before the wait, because it marks the latest club. If club B arrives while the call for
    // A waits for the currency, this becomes B, and A's call stops at hasChangedClub.
    this.shownClubCode = club.club;
    this.results.set(undefined);
    // The ids belong to the previous club or visit, so they go together with the results. The
    // selection survives closing the list, but not a fresh start of the page.
    this.selectedIds.set(new Set());
    const hasCurrency = await this.currency.ensureCurrency();
    const hasChangedClub = club.club !== this.shownClubCode;
    if (hasChangedClub) return;

    if (!hasCurrency) {
      void this.toasts.presentToast('rewardsAdmin.currencyRequired');
      await this.navigation.navigateBack('/app/fundraising');
      return;
    }
    // The form is filled before a step opens, so that the step begins with this club's values and
    // not with those of the club shown before.
    this.fillForm(club);
    this.goToPreviousStep.set(undefined);
    this.openFirstStep(club, opensSettings);
  }

  /**
   * The first rule that fits decides: lottery, settings link, rewards not live, invitation sent or
   * skipped, and otherwise the invitation. A live club with neither time stored lands on the
   * prompt, while one that skipped it goes to the dashboard.
   */
  private openFirstStep(club: ClubRecord, opensSettings: boolean): void {
    if (this.isLottery) return this.showPayouts();

    // On a wide screen, the results are visible above each step, so load them at once.
    if (!this.isMobile()) {
      void this.loadResults.run();
    }
    const settings = rewardsSettingsOf(club);
    const hasSentOrSkippedPrompt = settings?.lastNotifiedMembers || settings?.skippedPrompts;
    if (opensSettings) {
      this.openSettings();
    } else if (!settings?.live) {
      this.step.set('intro');
    } else if (hasSentOrSkippedPrompt) {
      this.showPayouts();
    } else {
      this.showPromptStep();
    }
  }

  /** Whether the user has followed a link to the settings. Each link opens them only once. */
  private isNewSettingsRequest(): boolean {
    // The first call compares with undefined, so even a URL without this state counts as new (0
    // against undefined). Coming back with the same state compares 0 with 0, and the settings
    // don't open again.
    const { asked: requestedAt = 0 } = (history.state ?? {}) as { asked?: number };
    const isNew = requestedAt !== this.lastSettingsRequest;
    this.lastSettingsRequest = requestedAt;
    const isSettingsLink = this.route.snapshot.queryParamMap.get('settings') === 'true';
    return isNew && isSettingsLink;
  }

  /**
   * Resets the whole form from the saved settings, so anything typed is lost. showClub returns
   * before this while the same club's administrator is writing, and the way back in changeSettings
   * uses it to drop unsaved edits.
   */
  private fillForm(club: ClubRecord): void {
    const settings = rewardsSettingsOf(club);
    // If the club has turned the rewards off, don't suggest its old target and start date.
    const { target = 0, fundraisingDate } = settings?.live ? settings : {};
    // The format must match the one in readSettings, which parses this text again.
    const startDay = fundraisingDate ? this.dates.fromMillis(fundraisingDate).toFormat('yyyy-MM-dd') : '';
    // Rounding removes the error of binary fractions: 19.99 * 100 gives 1998.9999999999998, which
    // becomes 1999.
    const targetInPence = Math.round(target * 100);
    this.promptText.set(this.language.text('rewardsAdmin.prompt.suggestion', { club: club.title }));
    this.boostToggled.set(true);
    this.hasTarget.set(!!fundraisingDate);
    this.targetDate.set(startDay);
    this.targetAmount.set(target);
    this.targetAmountStr.set(String(targetInPence));
  }

  protected openSettings(): void {
    this.step.set('settings');
  }

  /**
   * Opens the settings with a way back to the results. Otherwise, the user would have to save them and invite all
   * members again.
   */
  protected changeSettings(): void {
    this.openSettings();
    // The signal stores this function without calling it. When it is called later, it restores the
    // saved values first, and showPayouts then clears the signal, so the way back works once.
    this.goToPreviousStep.set(() => {
      this.fillForm(this.currentClub());
      this.showPayouts();
    });
  }

  /**
   * Turns minor units back into the unit that is saved: 1999 becomes 19.99.
   */
  protected amountChanged(minorUnits: number): void {
    this.targetAmount.set(minorUnits / 100);
  }

  /**
   * Saves the settings, and continues with the next step if that worked. With `withoutBoost`, members aren't asked to
   * join in. With `switchOff`, the rewards end.
   */
  protected async setTargetNow({ withoutBoost = false, switchOff = false } = {}): Promise<void> {
    const { club } = this.currentClub();
    // Read before the request starts, so the saved values are those of this moment, even if the
    // form changes while the request runs.
    const settings = this.readSettings({ isLive: !switchOff, canBoost: !withoutBoost });
    const isSaved = await this.clubRewards.changeRewardsSettings(club, () => settings);
    if (!isSaved) return;

    // Comes before the branches, so that the parameter is gone on each way out after a successful
    // save. After a failed save, the form stays open and the URL stays as it is.
    await this.removeSettingsParameter();
    if (withoutBoost) return;
    if (switchOff) {
      await this.navigation.navigateBack('/app/fundraising');
    } else {
      this.showPromptStep();
    }
  }

  /** Returns the settings as they are in the form. If the rewards are switched off, there is no target and no boost. */
  private readSettings({ isLive, canBoost }: { isLive: boolean; canBoost: boolean }): RewardsPartnerData {
    // A text that can't be parsed as a date gives NaN here, and the returned settings then use the
    // current time instead.
    const startDate = this.dates.fromFormat(this.targetDate(), 'yyyy-MM-dd').toMillis();
    const hasTarget = isLive && this.hasTarget();
    // The boost needs all three conditions. If they hold, it starts at this moment; otherwise -1
    // stands for no boost.
    const hasBoost = isLive && canBoost && this.boostToggled();
    return {
      live: isLive,
      fundraisingDate: Number.isNaN(startDate) ? Date.now() : startDate,
      target: hasTarget ? this.targetAmount() : 0,
      boostStartDate: hasBoost ? Date.now() : -1,
    };
  }

  /** Removes the parameter from the URL. Otherwise, the settings would open again when the page is reloaded. */
  private async removeSettingsParameter(): Promise<void> {
    // The null removes only this parameter, since merge keeps the others. With replaceUrl, the old
    // address leaves no history entry to which the back button could return.
    await this.router.navigate([], {
      queryParams: { settings: null },
      queryParamsHandling: 'merge',
      replaceUrl: true,
    });
  }

  protected async switchOffBrivelRewards(): Promise<void> {
    const key = 'rewardsAdmin.settings.off';
    const isConfirmed = await this.alerts.confirm(`${key}Header`, `${key}Text`, `${key}Yes`);
    if (isConfirmed) {
      // Whatever the form says, readSettings now yields live false, target 0 and boost start -1. A
      // successful save then leads back to the fundraising page.
      await this.setTargetNow({ switchOff: true });
    }
  }

  /**
   * Shows the step at once and loads the members in the background. If the user sends before they
   * have arrived, saveNotificationText loads them itself.
   */
  private showPromptStep(): void {
    this.goToPreviousStep.set(undefined);
    this.step.set('prompt');
    void this.loadEligibleMembers();
  }

  private async loadEligibleMembers(): Promise<void> {
    await this.loadResults.run();
  }

  /** Sends the invitation, and continues with the results. */
  protected readonly saveNotificationText = new Task(async () => {
    // Kept for the whole task, so that the message and the stored time refer to the same club,
    // even if the user switches meanwhile.
    const club = this.currentClub();
    // An empty list counts as loaded and goes on to the service. If the ids are still undefined
    // after loading, nothing is sent.
    if (!this.promptIds()) {
      await this.loadResults.run();
    }
    const promptIds = this.promptIds();
    if (!promptIds) return;

    const isSent = await this.prompts.sendInvitation(this.promptText(), promptIds, club);
    // Without a successful sending, the step stays open with its text, and no time is stored.
    if (!isSent) return;

    await this.prompts.showSentAnimation();
    void this.toasts.presentToast('rewardsAdmin.prompt.sent');
    void this.prompts.storeTime(club, 'lastNotifiedMembers');
    this.showPayouts();
  });

  protected async skipPrompts(): Promise<void> {
    // Stored before the dashboard opens. openFirstStep reads this time on later visits and then
    // goes past the invitation.
    await this.prompts.storeTime(this.currentClub(), 'skippedPrompts');
    this.showPayouts();
  }

  /**
   * The common way to the dashboard. It starts loading without waiting, so results that are
   * already there stay visible until newer ones replace them.
   */
  protected showPayouts(): void {
    this.goToPreviousStep.set(undefined);
    this.step.set('dashboard');
    this.sidePane.set('payouts');
    void this.loadResults.run();
  }

  /** Shows the members in the side pane, or in a modal on a phone. With `selectAndSend`, all of them are invited. */
  protected async showAllUsers(segment: UsersSegment = 'active_users', selectAndSend = false): Promise<void> {
    const rewardsUsers = this.rewardsUsers();
    if (!rewardsUsers) return;

    this.showUsersSegment.set(segment);
    this.selectAndSend.set(selectAndSend);
    if (!this.isMobile()) {
      // Close the list first, so that it shows its beginning again even if it is already open.
      this.sidePane.set('payouts');
      // The timer lets Angular render the payouts in between. If both values were set directly
      // after each other, only the last would be rendered, and a list that is already open would
      // not be rebuilt.
      setTimeout(() => this.sidePane.set('users'));
      return;
    }

    // The selection is passed as the signal itself and not as its present set, so the modal and
    // this page share one selection.
    const inputs = {
      selectedSegment: segment,
      rewardsUsers,
      selection: this.selectedIds,
      selectAndSend,
      currentClub: this.currentClub(),
    };
    await this.modals.open(rewardsUsersList, inputs, this.cardStyle());
  }

  protected async seeAllPayouts(): Promise<void> {
    if (!this.isMobile()) {
      this.sidePane.set('payouts');
      return;
    }
    // The wide layout needs no check, because it only switches the pane. The modal gets its data
    // as inputs, so it can't open before the results are there, and loadingPayments is therefore
    // false.
    const results = this.results();
    if (!results) return;

    const { payoutMonths, payoutLottery, completeMonths } = results;
    const { isLottery } = this;
    const inputs = { payoutMonths, payoutLottery, completeMonths, loadingPayments: false, isLottery };
    await this.modals.open(rewardsPayouts, inputs, this.cardStyle());
  }

  protected async seeAllRetailers(): Promise<void> {
    if (this.isMobile()) {
      await this.modals.open(popularRetailers, {}, this.cardStyle());
    } else {
      this.sidePane.set('retailers');
    }
  }

  protected backEvent(): void {
    this.sidePane.set('payouts');
  }

  protected async importTickets(): Promise<void> {
    await this.modals.open(lotteryUpload, { currentClub: this.currentClub() });
    // Runs after the modal has closed, so that imported tickets are included. The modal's result
    // isn't read, so this also happens if nothing was imported.
    await this.loadResults.run();
  }

  protected explain(event: Event, subject: 'boost' | 'active' | 'unregistered'): void {
    const heading = `rewardsAdmin.explain.${subject}`;
    void this.moreInfo.moreInfo(event, { heading, message: `${heading}Text` });
  }

  /** The style of a modal that looks like a card, and can be swiped away. */
  private cardStyle(): ModalStyle {
    // Ionic shows a modal as a card only in ios mode and with a presenting element, so the mode is
    // the same on each platform. Without a tabs outlet the element is undefined, and the card
    // effect is missing.
    const presentingElement = this.account.tabsRouterOutlet?.nativeEl;
    return { mode: 'ios', presentingElement, canDismiss: true };
  }
}
