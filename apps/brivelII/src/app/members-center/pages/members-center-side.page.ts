import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { broadcastPane } from '@app/chats/chats.screens';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { SeasonSettingsService } from '@app/payments/products/data/season-settings.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Environment } from '@common/environment';
import { isArchivedSeason } from '@common/invoices';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { UsageChartsComponent } from '../components/usage-charts.component';
import { appVersionsReport } from '../data/club-usage';
import { isListedByDefault } from '../data/members-in-scope';
import { MembersTableService } from '../data/members-table.service';
import { appVersionReport, memberToolsMenu, seasonOptions } from '../members-center.screens';

/**
 * Shows statistics about the club's members, with tools for them. It is beside the table, or a page of its own on a
 * phone.
 */
@Component({
  selector: 'app-member-center-right',
  imports: [
    ionic,
    DateTimePipe,
    NotLoadedComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UsageChartsComponent,
  ],
  templateUrl: './members-center-side.page.html',
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
      justify-items: start;
    }
    h2 {
      font: var(--kit-title);
    }
    .row {
      display: flex;
      align-items: center;
      justify-content: space-between;
      inline-size: 100%;
    }
    .buttons {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    .empty ion-icon {
      font-size: 64px;
    }
    @media (width >= 1000px) {
      .back {
        display: none;
      }
    }
  `,
})
export class MembersCenterSidePage {
  private readonly alerts = inject(AlertsService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly products = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly seasonSettings = inject(SeasonSettingsService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  protected readonly rights = inject(RightsService).rights;
  protected readonly table = inject(MembersTableService);

  protected readonly mobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly currentClub = this.table.currentClub;

  /** The members in the charts. These are the same as in the table without a search. */
  protected readonly countedMembers = computed(() => {
    const members = this.mobile() ? this.table.membersWithRole() : this.table.membersInAllSections();
    return members?.filter((member) => isListedByDefault(member, this.currentClub()));
  });
  /** The club's seasons. Undefined if they couldn't be loaded, so that the page doesn't say that there are none. */
  protected readonly seasons = resource({
    params: shallowEqualComputed(() => (this.mobile() ? undefined : this.currentClub().club || undefined)),
    loader: async () => {
      const allSeasons = await this.products.getAllClubSeasons({ force: true });
      if (!allSeasons) return undefined;

      const latestSeason = await this.products.getLatestClubSeason(true);
      if (latestSeason === false) return undefined;
      return { all: allSeasons, latest: latestSeason ?? undefined };
    },
  });
  protected readonly latestSeason = computed(() => this.seasons.hasValue() && this.seasons.value().latest);
  /**
   * Whether the seasons are in order. Several can be live while the next one is being prepared, but only one of them
   * should have begun.
   */
  protected readonly notMultipleLive = computed(() => {
    if (!this.seasons.hasValue()) return false;

    const liveSeasons = this.seasons.value().all.filter((season) => season.live && !isArchivedSeason(season));
    const startedSeasons = liveSeasons.filter(({ startTimestamp }) => startTimestamp <= Date.now());
    return liveSeasons.length > 0 && startedSeasons.length <= 1;
  });
  /** Whether members have to confirm that they stay for the latest season. */
  protected readonly isOptInRequired = computed(() => {
    const season = this.latestSeason();
    return !!season && this.table.optInSeasonId() === season.clubSeasonId;
  });
  /**
   * The season for which members have to confirm that they stay, if it isn't the latest one. This can be the next
   * season.
   */
  protected readonly otherOptInSeason = computed(() => {
    if (!this.seasons.hasValue() || this.isOptInRequired()) return undefined;
    return this.seasons.value().all.find(({ clubSeasonId }) => clubSeasonId === this.table.optInSeasonId());
  });
  protected readonly juniorCutOffDate = computed(() => {
    const { juniorCutOffDate = 0 } = this.currentClub().registrationSettings ?? {};
    const isSet = juniorCutOffDate > 1;
    return isSet ? juniorCutOffDate : undefined;
  });
  /** Only administrators get this report, and only beside the table. */
  private readonly appVersionsReport = computed(() => {
    const members = this.table.allMembers();
    const isAllowed = !this.mobile() && this.rights().clubAdmin;
    if (!isAllowed || !members) return undefined;
    return appVersionsReport(members, Environment.appVersion.ios);
  });

  protected startTool(action: 'addMember' | 'importContacts'): void {
    this.paneMessages.rightBarMessages.next({ action });
  }

  protected isToolAvailable(action: string): boolean {
    return this.table.availableTools().some((tool) => tool.action === action);
  }

  protected async openTools(): Promise<void> {
    const inputs = { tools: this.table.availableTools(), hasVersions: !!this.appVersionsReport() };
    const choice = await this.modals.open(memberToolsMenu, inputs, sidePanel);
    switch (choice) {
      case undefined:
        break;
      case 'support':
        await this.contactSupport();
        break;
      case 'versions':
        await this.showAppVersionReports();
        break;
      case 'downloadViewMC':
        await this.downloadView();
        break;
      default:
        this.paneMessages.rightBarMessages.next({ action: choice });
    }
  }

  private contactSupport(): Promise<void> {
    return this.chatOpener.openSupportChat();
  }

  /** Asks the person to protect the data before the file is created. */
  private async downloadView(): Promise<void> {
    const confirmDownload = (selectedValues: string[]) => {
      const hasAgreed = selectedValues.length > 0;
      if (!hasAgreed) {
        void this.alerts.showMessage(undefined, 'manageClub.membersCenter.downloadDatabaseRemind');
      }
      return hasAgreed;
    };
    const alert = await this.alerts.create({
      header: 'manageClub.membersCenter.downloadWarningHeading',
      message: 'manageClub.membersCenter.downloadWarningText',
      backdropDismiss: false,
      inputs: [
        {
          type: 'checkbox',
          name: 'checkbox1',
          value: 'agreed',
          label: this.language.text('manageClub.membersCenter.downloadWarningCheckBox'),
        },
      ],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'membersCenter.tools.downloadViewMC', role: 'download', handler: confirmDownload },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    if (role === 'download') {
      this.paneMessages.rightBarMessages.next({ action: 'downloadViewMC' });
    }
  }

  /** Shows the report, and opens a message to the members who should update the app. */
  private async showAppVersionReports(): Promise<void> {
    const report = this.appVersionsReport();
    if (!report) return;

    const memberIds = await this.modals.open(appVersionReport, { appVersionsReport: report });
    if (!memberIds?.length) return;

    await this.table.openToolPage(broadcastPane, {
      recipientUserAccounts: memberIds.flatMap((id) => this.table.membersById().get(id) ?? []),
      sendType: 'notification',
      showChoice: true,
      isModal: false,
      adminSource: 'membersCenter',
      suggestedMessage: await this.language.textForMembers(
        this.currentClub(),
        'membersCenter.versions.suggested',
      ),
      suggestedLink: `${Environment.webHost}/bweb/mobile.jsp`,
    });
    await this.toasts.presentToast('membersCenter.versions.explainLink');
  }

  protected async openSeasonMenu(tap: Event): Promise<void> {
    const season = this.latestSeason() || undefined;
    const choice = await this.modals.open(seasonOptions, { hasSeason: !!season }, { openedBy: tap });
    if (choice === 'create') {
      await this.createSeason();
    }
    if (choice === 'edit' && season) {
      await this.reloadSeasonsAfter(this.seasonSettings.createEditClubSeason({ ...season }));
    }
    if (choice === 'editOptIn' && season) {
      await this.reloadSeasonsAfter(this.seasonSettings.editSeasonOptIn(this.currentClub().club, season));
    }
    if (choice === 'archive') {
      await this.archiveSeason();
    }
  }

  protected archiveSeason(): Promise<void> {
    return this.reloadSeasonsAfter(this.seasonSettings.archiveSeason());
  }

  protected async createSeason(): Promise<void> {
    const newSeason = await this.seasonSettings.createEditClubSeason();
    if (!newSeason) return;

    this.seasons.reload();
    const { title } = newSeason;
    await this.toasts.presentToast(this.language.text('membersCenter.season.saved', { title }));
  }

  /** Waits for a change of the seasons, and loads them again if it was made. */
  private async reloadSeasonsAfter(change: Promise<unknown>): Promise<void> {
    const hasChanged = await change;
    if (hasChanged) {
      this.seasons.reload();
    }
  }

  protected async openDesktopLogin(): Promise<void> {
    await this.navigation.navigateForward('/app/desktopLogin');
  }

  protected learnMore(): void {
    void this.tutorials.openTutorial('membersCenter', '');
  }
}
