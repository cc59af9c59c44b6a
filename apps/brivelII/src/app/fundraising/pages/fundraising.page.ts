import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { mayUse } from '@app/manage-club/data/club-tools';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { isWaiting } from '@common/members';
import { NavController } from '@ionic/angular/nav-controller';
import { Platform } from '@ionic/angular/platform';
import { TranslatePipe } from '@ngx-translate/core';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';
import { FundraisingService, type Scheme } from '../data/fundraising.service';
import { lotteryOf, playPage } from '../data/lottery';
import { OpenRewardsService } from '../data/open-rewards.service';
import { RewardsOfferService } from '../data/rewards-offer.service';
import { hasBegun, rewardsOf } from '../data/rewards.service';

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
  private readonly rewards = inject(OpenRewardsService);

  protected readonly pages = Environment.fundraising;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly rights = inject(RightsService).rights;

  /** Whether the club has loaded. Before that, its settings aren't known. */
  private readonly isKnown = computed(() => !!this.currentClub().club);
  protected readonly waits = computed(() => isWaiting(this.currentUser()));
  protected readonly lotteryLive = computed(() => !!lotteryOf(this.currentClub())?.live);
  protected readonly tickets = computed(() => lotteryOf(this.currentClub())?.tickets ?? 0);
  protected readonly mayAsk = toSignal(inject(RewardsOfferService).mayAsk);
  protected readonly ticketPage = computed(
    () => this.mayAsk() && playPage(this.currentClub(), this.currentUser()),
  );
  protected readonly rewardsLive = computed(() => !!rewardsOf(this.currentClub())?.live);
  protected readonly earnsAlready = computed(() => hasBegun(rewardsOf(this.currentClub())));
  /** Gift Aid only exists in Britain. */
  protected readonly hasGiftAid = computed(() => this.currentClub().countryCode?.toLowerCase() === 'gb');
  /** Whether there is another type of fundraising that the club can start on this device. */
  protected readonly hasNext = computed(
    () => this.isKnown() && (!this.rewardsLive() || (this.isDesktop && this.allowedLottery())),
  );
  protected readonly isAdmin = computed(() => this.may('fundraising'));
  protected readonly mayShare = computed(() => this.may('notifications'));
  protected readonly isDesktop = !this.platform.is('mobile') && !this.platform.is('hybrid');
  protected readonly allowedLottery = computed(() => this.isKnown() && !this.lotteryLive());
  protected readonly showDeactivate = signal(false);
  protected readonly showLogo = computed(() => {
    const { showLogo, dontShowLogoOnTabs } = this.currentClub().branding ?? {};
    return showLogo !== false && !dontShowLogoOnTabs;
  });

  protected explain(event: Event, scheme: Scheme): void {
    void this.fundraising.explain(event, scheme);
  }

  protected share(title: string): void {
    void this.fundraising.share(title);
  }

  /** Opens the settings of the rewards, where they can be turned on and off. */
  protected async activateBrivelRewards(): Promise<void> {
    const queryParams = { settings: 'true' };
    const state = { asked: Date.now() };
    await this.navigation.navigateForward('/app/manage/fundraising', { queryParams, state });
  }

  protected signUpLottery(): void {
    void this.fundraising.openLottery(this.currentUser(), this.currentClub());
  }

  protected openRewards(): void {
    void this.rewards.open();
  }

  private may(tool: 'fundraising' | 'notifications'): boolean {
    return mayUse(tool, this.rights());
  }
}
