/*
 * Gathers the administration tools that the person can use, by group, and opens the chosen one.
 * Rights, club and screen width flow through computed signals into availableGroups, from which the
 * tool names, the rewards banner and the choices of the welcome follow. A chosen tool goes through
 * openTool, which follows its link or starts an action of its own. The welcome, the rewards banner
 * and the watched reels depend on the person's recorded actions, which the page also adds to.
 * Entering the view starts a timer that leaving clears, so whoever hosts this page outside a
 * router outlet has to call both hooks.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ArticlesService } from '@app/club/data/articles.service';
import {
  type ClubTool,
  clubTools,
  startsWithPeopleTools,
  type ToolGroup,
  toolGroups,
  type ToolName,
} from '@app/home/data/club-tools';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { ManageService } from '@app/home/data/manage.service';
import { PaySetupService } from '@app/payments/accounts/data/pay-setup.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ShareService } from '@app/platform/data/share.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { oldBrivelLoginUrl } from '@app/settings/data/old-login-form';
import { FeatureCardComponent } from '@app/shared/components/feature-card.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { ReelsPlayerComponent } from '@app/shared/components/reels-player.component';
import { SkipListComponent } from '@app/shared/components/skip-list.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ActionsAndAttributesService } from '@app/shared/data/actions-and-attributes.service';
import type { Reel } from '@app/shared/data/media/reels.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { Loadable } from '@common/loadable';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubOverviewComponent } from '../components/club-overview.component';
import { RewardsBannerComponent } from '../components/rewards-banner.component';
import { ToolTipsComponent } from '../components/tool-tips.component';
import { adminWelcome, alertBannerSettings, manageClubOptions } from '../manage-club.screens';

/**
 * The id of the reel follows this prefix. recordViewed writes such names and watchedBrivelReels
 * reads them back, so both have to use the same prefix.
 */
const WATCHED_REEL_PREFIX = 'watchedReel';
const SEEN_WELCOME = 'seenAdminWelcome';
const DISMISSED_REWARDS = 'dismissedRewardsBanner';
const PEOPLE_TOOLS_DELAY_MS = 1000;

/** The administration page, with all tools that the person can use and an overview of the club. */
@Component({
  selector: 'app-manage-club',
  imports: [
    ionic,
    ClubOverviewComponent,
    FeatureCardComponent,
    MobileHeaderSearchComponent,
    NgTemplateOutlet,
    ReelsPlayerComponent,
    RewardsBannerComponent,
    SkipListComponent,
    StandardHeaderComponent,
    ToolTipsComponent,
    TranslatePipe,
  ],
  templateUrl: './manage-club.page.html',
  styleUrl: './manage-club.page.css',
})
export class ManageClubPage {
  private readonly paySetup = inject(PaySetupService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly articles = inject(ArticlesService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly manage = inject(ManageService);
  private readonly modals = inject(ModalService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly products = inject(ClubProductsService);
  private readonly sharing = inject(ShareService);
  private readonly account = inject(UserAccountService);

  /** The tool that is open beside this page, on a wide screen. */
  readonly openToolName = input<ToolName>();

  /**
   * With requireSync, toSignal throws unless the observable emits at once. In return, the signal
   * never holds undefined, and isOfferedHere needs no case for an unknown width.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  private readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  protected readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  /**
   * Undefined until the rights arrive. Everything derived from them treats that as having no
   * rights, so tools appear only after loading.
   */
  protected readonly rights = toSignal(inject(RightsService).loadedRights);
  /** The group of tools that shows its explanations. */
  protected readonly openMenu = signal<ToolGroup | ''>('');
  protected readonly reelsOpen = signal(true);

  /**
   * An id that is missing or 0 counts as no account. One account with either provider is enough,
   * so ids of 0 and 15 give true.
   */
  private readonly hasPaymentAccount = computed(() => {
    const { stripeConnectedAccountId = 0, goCardlessAccountId = 0 } = this.club();
    return stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
  });
  /** The tools that the person can use, by group. */
  protected readonly availableGroups = computed(() => {
    const rights = this.rights();
    if (!rights) return [];

    // A tool has to pass two tests: the rights of the person, and the conditions of this page,
    // such as width and payment account.
    const tools = clubTools.filter((tool) => tool.isAvailable(rights) && this.isOfferedHere(tool));
    const groups = toolGroups.map((name) => ({
      name,
      tools: tools.filter(({ group }) => group === name),
    }));
    // Drops groups without tools, so showWelcome can take the first entry as a group that has
    // something to show.
    return groups.filter((group) => group.tools.length);
  });
  /**
   * The overview needs a large screen with no tool open beside the list. The rights default to
   * false, which keeps it hidden while they load.
   */
  protected readonly showsOverview = computed(() => {
    const { clubAdmin = false, canManagePayments = false } = this.rights() ?? {};
    return this.isLarge() && !this.openToolName() && (clubAdmin || canManagePayments);
  });
  /** The names of all tools that the person can use. */
  protected readonly availableToolNames = computed<ReadonlySet<ToolName>>(
    () => new Set(this.availableGroups().flatMap(({ tools }) => tools.map(({ name }) => name))),
  );
  /**
   * Stays undefined until the first request answers, whereas null is an answer without a season.
   * Later visits keep the previous value until the new one arrives.
   */
  protected readonly currentSeason = signal<Loadable<ClubSeason | null>>(undefined);
  private readonly userRecords = toSignal(inject(ActionsAndAttributesService).actionsAndAttributes);
  /**
   * False while the records are still loading, so that a hint dismissed long ago doesn't flash up
   * before its record is known.
   */
  private readonly hasNoRecordOf = (name: string) =>
    !!this.userRecords() && !this.userRecords()?.actions.some((action) => action.name === name);
  protected readonly showsWelcome = computed(
    () => !!this.rights()?.clubAdmin && this.hasNoRecordOf(SEEN_WELCOME),
  );
  protected readonly showsRewards = computed(
    () => this.availableToolNames().has('fundraising') && this.hasNoRecordOf(DISMISSED_REWARDS),
  );

  /**
   * Turns records into reel ids: 'watchedReel42' becomes '42', and records of other actions are
   * dropped. The result is undefined, not empty, until the records have loaded.
   */
  protected readonly watchedBrivelReels = computed(() =>
    this.userRecords()?.actions.flatMap(({ name }) =>
      name.startsWith(WATCHED_REEL_PREFIX) ? [name.slice(WATCHED_REEL_PREFIX.length)] : [],
    ),
  );

  private peopleToolsTimer?: ReturnType<typeof setTimeout>;

  /**
   * Without a tool beside it, the page stands alone, so the mark of an open child is cleared. With
   * one, the mark has to stay.
   */
  ionViewWillEnter(): void {
    if (!this.openToolName()) {
      this.manage.setChildOpen('');
    }
    void this.products.getCurrentClubSeason().then((season) => this.currentSeason.set(season));
    // The rights and the open group are read when the timer fires, not now. A group that the
    // person opens within this second therefore stays open.
    this.peopleToolsTimer = setTimeout(() => this.openPeopleTools(), PEOPLE_TOOLS_DELAY_MS);
  }

  /** Shows the explanations of the tools for people, unless another group is open. */
  private openPeopleTools(): void {
    const rights = this.rights();
    const startsWithPeople = !!rights && startsWithPeopleTools(rights);
    if (startsWithPeople && !this.openMenu()) {
      this.openMenu.set('people');
    }
  }

  /**
   * Without this, the timer could still open the group for people after the person has gone
   * elsewhere.
   */
  ionViewWillLeave(): void {
    clearTimeout(this.peopleToolsTimer);
  }

  /**
   * Holds the conditions that don't depend on rights. It reads signals, so availableGroups is
   * computed again when the width or the club's accounts change.
   */
  private isOfferedHere({ name, isWideOnly }: ClubTool): boolean {
    if (isWideOnly && this.isMobile()) return false;
    // 'accounts' and 'brivelPay' exclude each other: a club with a payment account gets the first,
    // a club without one the second.
    if (name === 'accounts') return this.hasPaymentAccount();
    if (name === 'brivelPay') return !this.hasPaymentAccount();
    if (name === 'oldBrivel') return !!oldBrivelLoginUrl(Environment.oldWebApp);
    return true;
  }

  /**
   * One signal holds the open group, so opening a group closes the previous one. Tapping the open
   * group sets '' and closes it.
   */
  protected toggleAdminMenu(group: ToolGroup): void {
    const isOpen = this.openMenu() === group;
    this.openMenu.set(isOpen ? '' : group);
  }

  /**
   * A link takes precedence over the name. The names below matter only for tools without a link,
   * and a tool with neither does nothing.
   */
  protected readonly openTool = new Task(async ({ name, link }: ClubTool) => {
    if (link) {
      await this.pageOpener.open(link);
    } else if (name === 'brivelPay') {
      await this.openPaymentSetup();
    } else if (name === 'pages') {
      await this.articles.openPageFinder(this.club(), this.account.getCurrentUser());
    } else if (name === 'ticker') {
      await this.modals.open(alertBannerSettings, {});
    }
  });

  private async openPaymentSetup(): Promise<void> {
    const isOpen = await this.paySetup.openSetupPage();
    // openTool may have been started from a list that marks its open child. If the setup page
    // didn't open, no child is left to mark.
    if (!isOpen) {
      this.manage.setChildOpen('');
    }
  }

  protected async openToolByName(name: ToolName): Promise<void> {
    const tool = clubTools.find((clubTool) => clubTool.name === name);
    if (tool) {
      await this.openTool.run(tool);
    }
  }

  /**
   * The group names are taken before the modal opens, so the welcome and the group opened
   * afterwards agree even if the rights change meanwhile.
   */
  protected async showWelcome(): Promise<void> {
    const groups = this.availableGroups().map(({ name }) => name);
    const choice = await this.modals.open(adminWelcome, { groups });
    // Recorded whatever the choice, also when the person just closes the welcome, and before
    // support opens.
    this.dismiss('welcome');
    if (choice === 'chat') {
      await this.support();
    }
    if (choice === 'start') {
      // Opens the first group in the order of toolGroups, or none if the person has no tools.
      this.openMenu.set(groups[0] ?? '');
    }
  }

  protected dismiss(hint: 'welcome' | 'rewards'): void {
    this.userActions.record(hint === 'welcome' ? SEEN_WELCOME : DISMISSED_REWARDS);
  }

  protected async activateRewards(): Promise<void> {
    await this.pageOpener.open({ appPath: '/app/manage/fundraising' });
  }

  /**
   * Closing the options without a choice matches neither case, so nothing happens.
   */
  protected async adminOptions(tap: Event): Promise<void> {
    const choice = await this.modals.open(manageClubOptions, {}, { openedBy: tap });
    if (choice === 'support') {
      await this.support();
    }
    if (choice === 'admins') {
      await this.openAdmins();
    }
  }

  protected async support(): Promise<void> {
    await this.pageOpener.open({ funcName: 'support' });
  }

  protected async openAdmins(): Promise<void> {
    // Awaited, so that the explanation comes before the page changes.
    await this.explainAdmins();
    await this.pageOpener.open({ appPath: '/app/contacts/contactAdmins' });
  }

  /**
   * Only club administrators get the message. Others, and anybody whose rights haven't loaded, go
   * straight on to the contacts.
   */
  private async explainAdmins(): Promise<void> {
    if (!this.rights()?.clubAdmin) return;
    await this.alerts.showMessage('clubTools.admins', 'clubTools.adminsExplain');
  }

  protected explain(tap: Event): void {
    void this.moreInfo.moreInfo(tap, { heading: 'clubTools.reels', message: 'home.newsfeed.reelsInfo' });
  }

  protected recordViewed({ customPracticeId }: Reel): void {
    this.userActions.recordOnce(`${WATCHED_REEL_PREFIX}${customPracticeId}`);
  }

  protected async shareThis({ title, helpLink }: Reel): Promise<void> {
    // A relative help link is resolved against the web host, while an absolute one keeps its own
    // host. The shared address is therefore always complete.
    const { href } = new URL(helpLink || Environment.publicSite || '', Environment.webHost);
    await this.sharing.shareWithOptions({ title, url: href });
  }
}
