import { NgComponentOutlet, NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  inputBinding,
  signal,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { BrivelLogoComponent } from '@app/shared/components/brivel-logo.component';
import type { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isWaiting } from '@common/members';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { RefresherCustomEvent } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { DashboardService } from '../data/dashboard.service';
import { FamilyService } from '../data/family.service';
import { FirstStepsService } from '../data/first-steps.service';
import { keepNewsInPlace } from '../data/keep-news';
import { componentsIfLoaded } from '../data/read-home';
import { RegistrationDeskService } from '../data/registration-desk.service';
import { TabShellService } from '../data/tab-shell.service';
import { ChangeClubButtonComponent } from './change-club-button.component';
import { DashboardShapeComponent } from './dashboard-shape.component';
import { NoTeamsConnectedComponent } from './no-teams-connected.component';
import { PullToRefreshComponent } from './pull-to-refresh.component';
import { WelcomeCardComponent } from './welcome-card.component';

/** The content of the home page: the family's next events, open tasks and the club's news. */
@Component({
  selector: 'app-dashboard',
  imports: [
    ionic,
    BrivelLogoComponent,
    ChangeClubButtonComponent,
    DashboardShapeComponent,
    MobileHeaderComponent,
    NgComponentOutlet,
    NgTemplateOutlet,
    NoTeamsConnectedComponent,
    PullToRefreshComponent,
    TranslatePipe,
    UserImageComponent,
    WelcomeCardComponent,
  ],
  templateUrl: './dashboard.component.html',
  // The Brivel logo is visible at first, and then fades out.
  styles: `
    app-brivel-logo {
      margin-inline: var(--space-4) auto;
      align-self: center;
      transition:
        opacity var(--move),
        translate var(--move);
    }
    .gone {
      translate: 0 -12px;
      opacity: 0;
    }
  `,
  host: { class: 'ion-page' },
})
export class DashboardComponent {
  private readonly dashboard = inject(DashboardService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly navigation = inject(NavController);
  private readonly family = inject(FamilyService);
  private readonly firstView = inject(FirstViewService);
  private readonly registration = inject(RegistrationDeskService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly homeSlots = this.slots.flatMap(({ home }) => home ?? []);

  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** Whether to show the club's header. Only phones need it, because wide screens have the club's name at the top. */
  readonly showHeader = input(false);

  protected readonly isFirstPageVisible = this.firstView.isFirstPageVisible;
  private readonly isMobile = inject(TabShellService).isMobile;
  /** Whether to show the cover image. On phones, it is part of the club's header. */
  protected readonly showCoverImage = !this.isMobile;
  protected readonly canSearch = this.slots.some(({ search }) => search);
  private readonly searchPlace = viewChild('searchPlace', { read: ViewContainerRef });
  /** The search for phones. It isn't visible until somebody opens it, so it is loaded after the page. */
  protected readonly search = signal<MobileHeaderSearchComponent | undefined>(undefined);
  /** Whether the club still has to accept the person. Until then, they see neither its events nor its news. */
  protected readonly isWaitingToJoin = computed(() => isWaiting(this.currentUser()));
  protected readonly registrationFormDue = toSignal(this.registration.formDue);
  protected readonly noTeamsMessage = toSignal(this.family.noTeamsMessage);
  protected readonly dependantsInWaitingRoom = toSignal(this.family.peopleInWaitingRoom, {
    initialValue: [],
  });
  protected readonly declinedPeople = toSignal(this.family.declinedPeople, { initialValue: [] });
  /**
   * Whether an area provides events. Until they are loaded, a placeholder takes their place, so that nothing below
   * moves.
   */
  protected readonly hasEventsPanel = this.homeSlots.some(({ events }) => events);
  protected readonly events = this.loadPanels(this.homeSlots.flatMap(({ events }) => events ?? []));
  /** The row with the quick links. It is part of the page, so that it never covers the buttons to reply to an event. */
  protected readonly quickLinksPanels = this.loadPanels(
    this.homeSlots.flatMap(({ button }) => button ?? []),
    this.firstView.firstPageVisible,
  );
  protected readonly promptPanels = this.loadPanels(
    this.homeSlots.flatMap(({ prompts }) => prompts ?? []),
    this.firstView.firstPageVisible,
  );
  private readonly loadedInvitePanels = this.loadPanels(
    this.homeSlots.flatMap(({ invite }) => invite ?? []),
    this.firstView.firstPageVisible,
  );
  private readonly firstSteps = toSignal(inject(FirstStepsService).steps);
  protected readonly isNewClub = computed(() => !!this.firstSteps()?.isNewClub);
  protected readonly invite = computed(() => (this.firstSteps()?.invite ? this.loadedInvitePanels() : []));
  protected readonly newsfeed = this.loadPanels(
    this.homeSlots.flatMap(({ newsfeed }) => newsfeed ?? []),
    this.firstView.firstPageVisible,
  );

  protected readonly rewardsAdvert = this.loadPanels(
    this.slots.flatMap(({ rewardsAdvert }) => rewardsAdvert ?? []),
    this.firstView.firstPageVisible,
  );
  private readonly content = viewChild.required<IonContent, ElementRef<HTMLIonContentElement>>(IonContent, {
    read: ElementRef,
  });

  constructor() {
    void this.firstView.firstPageVisible.then(() => this.loadSearch());
    afterRenderEffect((onCleanup) => {
      const page = this.content().nativeElement;
      const hasNews = !this.isWaitingToJoin() && !!this.currentClub().club && this.newsfeed().length > 0;
      if (hasNews) {
        const stopKeepingNews = this.keepNewsInPlace(page);
        onCleanup(stopKeepingNews);
      }
    });
  }

  protected async openSearch(): Promise<void> {
    // On a busy phone, people may tap the button before the search is loaded.
    await this.loadSearch();
    await this.search()?.showSearchNFocus();
  }

  private async loadSearch(): Promise<void> {
    const place = this.searchPlace();
    if (!place) return;

    const { MobileHeaderSearchComponent } =
      await import('@app/shared/components/mobile-header-search.component');
    if (this.search() || this.destroyRef.destroyed) return;

    const bindings = [inputBinding('showsOnlyResults', () => true), inputBinding('heading', () => 'Home')];
    const { instance } = place.createComponent(MobileHeaderSearchComponent, { bindings });
    this.search.set(instance);
  }

  /** Keeps the news in place while the parts above them are loading. Returns a function to stop it. */
  private keepNewsInPlace(page: HTMLIonContentElement): () => void {
    let isStopped = false;
    let stopKeepingNews = () => {};
    void page.getScrollElement().then((scroller) => {
      if (!isStopped) {
        stopKeepingNews = keepNewsInPlace(page, scroller);
      }
    });
    return () => {
      isStopped = true;
      stopKeepingNews();
    };
  }

  protected async doRefresh({ target }: RefresherCustomEvent): Promise<void> {
    // Hide the refresh indicator after a second, even if the data is still loading. Each part of the page updates
    // itself.
    setTimeout(() => void target.complete(), 1000);
    await this.dashboard.refresh();
  }

  protected async openRegistrationForm(): Promise<void> {
    await this.registration.openRegistrationForm();
  }

  protected async goToWaitingRoom(): Promise<void> {
    await this.navigation.navigateRoot('/club/waiting');
  }

  /** Loads the components of some panels when `startSignal` resolves. Until then, the list is empty. */
  private loadPanels(panels: Panel[], startSignal = Promise.resolve()) {
    const loadedComponents = componentsIfLoaded(panels);
    if (loadedComponents.length) return signal(loadedComponents).asReadonly();

    const loadComponents = () => Promise.all(panels.map((loadComponent) => loadComponent()));
    const components = lazySignal(() => startSignal.then(loadComponents));
    return computed(() => components() ?? []);
  }
}
