import { NgComponentOutlet } from '@angular/common';
import { Component, computed, effect, inject, input, linkedSignal, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { AppStateService } from '@app/platform/data/app-state.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { renderedSignal } from '@app/shared/rendered-signal';
import { SCHOOL } from '@common/sports';
import { MINUTE_MS } from '@common/time';
import type { RefresherCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { filter } from 'rxjs';
import { clubOptionsMenu, type ClubMenu, type ClubOption } from '../club.screens';
import { ClubTeamsComponent } from '../components/club-teams.component';
import { NewClubHomeComponent } from '../components/new-club-home.component';
import { ArticlesService } from '../data/articles.service';
import { ClubCalendarService } from '../data/club-calendar.service';
import { CompUtilsService } from '../data/comp-utils.service';

/** If the person comes back after more than this time, the page loads its content again. */
const RELOAD_AFTER_MS = 30 * MINUTE_MS;
const REFRESH_INDICATOR_MS = 1000;

/** The club's page with its news, results, calendar and teams. */
@Component({
  selector: 'app-home-club',
  imports: [ionic, ClubTeamsComponent, MobileHeaderSearchComponent, NewClubHomeComponent, NgComponentOutlet],
  templateUrl: './home-club.page.html',
  styles: `
    /* The calendar scrolls by itself, so it needs the whole space without padding. */
    .whole {
      --padding-start: 0;
      --padding-end: 0;
      --padding-top: 0;
      --padding-bottom: 0;
    }
  `,
})
export class HomeClubComponent {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;
  private readonly articles = inject(ArticlesService);
  private readonly competitions = inject(CompUtilsService);
  private readonly general = inject(GeneralModalService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly calendarSlot = inject(AREA_SLOTS).find(({ club }) => club?.calendar)?.club?.calendar;

  /** Whether this is the first page of its stack, which has no previous page. */
  readonly firstRender = input(false);

  protected readonly isMobile = this.resolution.isMobileResolution;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly calendarComponent = lazySignal(async () => this.calendarSlot?.());

  protected readonly currentSection = signal<'magazine' | 'fixtures'>('magazine');
  private readonly clubCode = computed(() => this.currentClub().club);
  /** The teams whose events the calendar shows. The list is cleared after a switch to another club. */
  private readonly teamIdsToLoad = linkedSignal<string, number[]>({
    source: this.clubCode,
    computation: () => [],
  });
  protected readonly calendarInputs = computed(() => ({ contactLabelIds: this.teamIdsToLoad() }));
  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
  /**
   * Whether the person may set up the club. This isn't true for all officers: a webmaster, for example, has nothing to
   * do with teams.
   */
  protected readonly canSetUpClub = computed(() => this.rights().canSetUpClub);
  protected readonly heading = computed(() => {
    // Schools have their own title, which is only used on wide screens.
    const isSchool = !this.isMobile && this.currentClub().sportCodeId === SCHOOL;
    const title = isSchool ? 'school' : 'title';
    const isCalendar = this.currentSection() === 'fixtures';
    return isCalendar ? `clubPage.${title}Fixtures` : `clubPage.${title}`;
  });

  /** This number is increased to load the content again. The template then creates the content anew. */
  private readonly contentVersion = signal(0);
  private readonly isRendered = renderedSignal();
  protected readonly contentKeys = computed(() =>
    this.isRendered() ? [`${this.currentClub().club} ${this.contentVersion()}`] : [],
  );
  private lastLoad = Date.now();

  constructor() {
    const calendar = inject(ClubCalendarService);
    effect(() => {
      if (!calendar.isCalendarRequested()) return;
      calendar.isCalendarRequested.set(false);
      void this.showCalendar();
    });
    inject(AppStateService)
      .paused.pipe(
        filter((paused) => !paused && Date.now() - this.lastLoad > RELOAD_AFTER_MS),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.reloadContent());
  }

  protected setSection(section: 'magazine' | 'fixtures'): void {
    this.currentSection.set(section);
  }

  /** Opens the calendar with the events of these teams, or of all teams by default. */
  protected async showCalendar(teamIds: number[] = []): Promise<void> {
    this.teamIdsToLoad.set(teamIds);
    if (this.calendarSlot) {
      this.setSection('fixtures');
    } else {
      await this.navigation.navigateRoot('/app/events');
    }
  }

  protected doRefresh({ target }: RefresherCustomEvent): void {
    this.reloadContent();
    // Hide the refresh indicator after a second, because the content shows its own placeholders while it is loading.
    setTimeout(() => void target.complete(), REFRESH_INDICATOR_MS);
  }

  /**
   * The options for a club without news. For members, this is only the link to the documents, if the club uses them.
   */
  protected readonly firstSteps = computed<ClubOption[]>(() => {
    const options: ClubOption[] = [];
    const hasDocuments = !!this.currentClub().clientSettings?.customise?.clubDocuments;
    if (hasDocuments) {
      options.push('clubDocs');
    }
    if (this.isAdmin()) {
      options.push('newArticle');
    }
    if (this.isAdmin() && !hasDocuments) {
      options.push('explainClubDocs');
    }
    return options;
  });

  private readonly menuData = computed((): ClubMenu => ({
    showAdmin: this.isAdmin(),
    currentClub: this.currentClub(),
    showExplainClubDocs: this.firstSteps().includes('explainClubDocs'),
    showClubDocs: !!this.currentClub().clientSettings?.customise?.clubDocuments,
    adminOptions: this.canSetUpClub()
      ? ['newArticle', 'pages', 'matchReports', 'teams', 'competitions']
      : ['newArticle', 'pages', 'competitions'],
  }));

  protected async options(event: Event): Promise<void> {
    const selectedOption = await this.modals.open(
      clubOptionsMenu,
      { menu: this.menuData },
      { openedBy: event },
    );
    if (selectedOption) {
      await this.runOption(selectedOption);
    }
  }

  protected async runOption(option: ClubOption): Promise<void> {
    const managePath = this.isMobile ? '/app/manage' : '/app/manage/md';
    const user = this.currentUser();
    const actions: Record<ClubOption, () => Promise<unknown>> = {
      fixtures: () => this.showCalendar(),
      members: () => this.navigation.navigateForward('/app/contacts'),
      matchReports: () => this.navigation.navigateForward(`${managePath}/editClubDetails`),
      teams: () => this.navigation.navigateForward(`${managePath}/editTeams`),
      newArticle: () => this.createArticle(),
      pages: () => this.articles.openPageFinder(this.currentClub(), user),
      competitions: () => this.competitions.manage(user),
      explainClubDocs: () => this.general.explainClubDocs(this.currentClub()),
      clubDocs: () => this.navigation.navigateForward('/app/club/documents'),
    };
    await actions[option]();
  }

  private async createArticle(): Promise<void> {
    const isCreated = await this.articles.newArticle(this.currentClub());
    if (isCreated) {
      this.reloadContent();
    }
  }

  private reloadContent(): void {
    this.lastLoad = Date.now();
    this.contentVersion.update((version) => version + 1);
  }
}
