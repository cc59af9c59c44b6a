/*
 * Derives what the fundraising page offers from the current club, the user, their rights and the
 * device. The club and the user arrive as signals, and computed values turn them into flags for
 * the template, so that these follow when another club is selected or the settings change. The
 * methods answer clicks and hand the work to services or to the navigation. Missing settings count
 * as turned off, which is why offers to start something also wait until the club has loaded.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { canUseTool } from '@app/home/data/club-tools';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { isWaiting } from '@common/members';
import { isRaisingMoney, rewardsSettingsOf } from '@common/rewards';
import { NavController } from '@ionic/angular/nav-controller';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';
import { FundraisingService, type FundraisingScheme } from '../data/fundraising.service';
import { lotterySettingsOf, ticketPageForUser } from '../data/lottery';
import { OpenRewardsService } from '../data/open-rewards.service';
import { RewardsOfferService } from '../data/rewards-offer.service';

/** Shows the types of fundraising that a club can use. */
@Component({
  selector: 'app-fundraising',
  imports: [
    ionic,
    ClubCrestComponent,
    FundraisingPictureComponent,
    NgTemplateOutlet,
    RouterLink,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './fundraising.page.html',
  styleUrl: './fundraising.page.css',
})
export class FundraisingPage {
  private readonly account = inject(UserAccountService);
  private readonly fundraising = inject(FundraisingService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(Platform);
  private readonly rewardsOpener = inject(OpenRewardsService);

  protected readonly links = Environment.fundraising;
  /**
   * `requireSync` makes the type free of undefined, but throws if the observable has no value yet
   * on subscription. The account must therefore be able to deliver a user at once.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly rights = inject(RightsService).rights;

  /** Whether the club has loaded. Before that, its settings aren't known. */
  private readonly isClubLoaded = computed(() => !!this.currentClub().club);
  protected readonly isWaitingMember = computed(() => isWaiting(this.currentUser()));
  protected readonly lotteryLive = computed(() => !!lotterySettingsOf(this.currentClub())?.live);
  /**
   * Falls back to 0, so the template needs no case for a club without lottery settings.
   */
  protected readonly tickets = computed(() => lotterySettingsOf(this.currentClub())?.tickets ?? 0);
  /**
   * Undefined until the service first answers. As `ticketPage` tests it first, no ticket page is
   * offered before then.
   */
  protected readonly canTakePart = toSignal(inject(RewardsOfferService).canTakePart);
  protected readonly ticketPage = computed(
    () => this.canTakePart() && ticketPageForUser(this.currentClub(), this.currentUser()),
  );
  protected readonly rewardsLive = computed(() => !!rewardsSettingsOf(this.currentClub())?.live);
  /**
   * Separate from `rewardsLive`: both read the same settings, but here the shared function
   * decides.
   */
  protected readonly isRaisingMoney = computed(() => isRaisingMoney(rewardsSettingsOf(this.currentClub())));
  /** Gift Aid only exists in Britain. */
  protected readonly hasGiftAid = computed(() => this.currentClub().countryCode?.toLowerCase() === 'gb');
  /** Whether there is another type of fundraising that the club can start on this device. */
  protected readonly hasMoreSchemes = computed(
    () => this.isClubLoaded() && (!this.rewardsLive() || (this.isDesktop && this.allowedLottery())),
  );
  /**
   * Despite its name, this depends on the right to use the fundraising tool, not on a role.
   */
  protected readonly isAdmin = computed(() => this.canUseTool('fundraising'));
  protected readonly canShare = computed(() => this.canUseTool('notifications'));
  /**
   * Read once, when the page is created. An installed app never counts as a desktop, even on a
   * large screen. `hasMoreSchemes` uses this field although it comes later, which works because a
   * computed value first runs when it is read.
   */
  protected readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  /**
   * Before the club has loaded, `lotteryLive` is false as well. Without the first condition, a
   * club with a running lottery would briefly be offered a new one.
   */
  protected readonly allowedLottery = computed(() => this.isClubLoaded() && !this.lotteryLive());
  protected readonly showDeactivate = signal(false);
  /**
   * The crest is visible by default: with no branding at all, `showLogo` is undefined, which isn't
   * false, and the result is true. Only an explicit false, or `dontShowLogoOnTabs`, hides it.
   */
  protected readonly showLogo = computed(() => {
    const { showLogo, dontShowLogoOnTabs } = this.currentClub().branding ?? {};
    return showLogo !== false && !dontShowLogoOnTabs;
  });

  protected explain(event: Event, scheme: FundraisingScheme): void {
    void this.fundraising.explainScheme(event, scheme);
  }

  protected share(title: string): void {
    void this.fundraising.shareFundraisingPage(title);
  }

  /** Opens the settings of the rewards, where they can be turned on and off. */
  protected async activateBrivelRewards(): Promise<void> {
    const queryParams = { settings: 'true' };
    // The time gives each request a state of its own, although the address and its parameters are
    // always the same.
    const state = { asked: Date.now() };
    await this.navigation.navigateForward('/app/manage/fundraising', { queryParams, state });
  }

  protected signUpLottery(): void {
    // Passes the values as they are at the click. Later changes of the club don't reach the call.
    void this.fundraising.openLottery(this.currentUser(), this.currentClub());
  }

  protected openRewards(): void {
    void this.rewardsOpener.openRewards();
  }

  private canUseTool(tool: 'fundraising' | 'notifications'): boolean {
    // Reads the rights as a signal, so `isAdmin` and `canShare`, which call this method, are
    // calculated again when the rights change.
    return canUseTool(tool, this.rights());
  }
}
