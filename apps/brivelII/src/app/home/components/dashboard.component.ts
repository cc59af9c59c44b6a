import { NgComponentOutlet, NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { RewardsOfferService } from '@app/fundraising/data/rewards-offer.service';
import { BrivelLogoComponent } from '@app/shared/components/brivel-logo.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { renderedSignal } from '@app/shared/rendered-signal';
import { isWaiting } from '@common/members';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { RefresherCustomEvent } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { DashboardService } from '../data/dashboard.service';
import { FamilyService } from '../data/family.service';
import { FirstStepsService } from '../data/first-steps.service';
import { keepNews } from '../data/keep-news';
import { loadedPanels } from '../data/read-home';
import { RegistrationDeskService } from '../data/registration-desk.service';
import { TabShellService } from '../data/tab-shell.service';
import { ChangeClubButtonComponent } from './change-club-button.component';
import { DashboardShapeComponent } from './dashboard-shape.component';
import { NoTeamsConnectedComponent } from './no-teams-connected.component';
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
    MobileHeaderSearchComponent,
    NgComponentOutlet,
    NgTemplateOutlet,
    NoTeamsConnectedComponent,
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
  private readonly userActions = inject(UserActionService);
  private readonly dashboard = inject(DashboardService);
  private readonly navigation = inject(NavController);
  private readonly family = inject(FamilyService);
  private readonly firstView = inject(FirstViewService);
  private readonly rewards = inject(OpenRewardsService);
  private readonly registration = inject(RegistrationDeskService);
  private readonly slots = inject(AREA_SLOTS).flatMap(({ home }) => home ?? []);

  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** Whether to show the club's header. Only phones need it, because wide screens have the club's name at the top. */
  readonly showHeader = input(false);

  private readonly isMobile = inject(TabShellService).isMobile;
  /** Whether to show the cover image. On phones, it is part of the club's header. */
  protected readonly hasCover = !this.isMobile;
  protected readonly search = viewChild(MobileHeaderSearchComponent);
  protected readonly isDrawn = renderedSignal();
  /** Whether the person still waits to be accepted. Then they see nothing else of the club. */
  protected readonly waits = computed(() => isWaiting(this.currentUser()));
  protected readonly registrationFormDue = toSignal(this.registration.formDue);
  protected readonly noTeams = toSignal(this.family.noTeams);
  protected readonly dependantsInWaitingRoom = toSignal(this.family.inWaitingRoom, { initialValue: [] });
  protected readonly declined = toSignal(this.family.declined, { initialValue: [] });
  /**
   * Whether an area provides events. Until they are loaded, a placeholder takes their place, so that nothing below
   * moves.
   */
  protected readonly hasEvents = this.slots.some(({ events }) => events);
  protected readonly events = this.load(this.slots.flatMap(({ events }) => events ?? []));
  /** The quick links. They are a row of the page, so that they never cover the buttons to reply. */
  protected readonly button = this.load(
    this.slots.flatMap(({ button }) => button ?? []),
    this.firstView.firstPageVisible,
  );
  protected readonly prompts = this.load(
    this.slots.flatMap(({ prompts }) => prompts ?? []),
    this.firstView.firstPageVisible,
  );
  private readonly invitation = this.load(
    this.slots.flatMap(({ invite }) => invite ?? []),
    this.firstView.firstPageVisible,
  );
  private readonly prompted = toSignal(inject(FirstStepsService).steps);
  protected readonly isNewClub = computed(() => !!this.prompted()?.isNewClub);
  protected readonly invite = computed(() => (this.prompted()?.invite ? this.invitation() : []));
  protected readonly newsfeed = this.load(
    this.slots.flatMap(({ newsfeed }) => newsfeed ?? []),
    this.firstView.firstPageVisible,
  );

  private readonly offersRewards = toSignal(inject(RewardsOfferService).onHome, { initialValue: false });
  protected readonly showRewards = linkedSignal(this.offersRewards);
  private readonly content = viewChild.required<IonContent, ElementRef<HTMLIonContentElement>>(IonContent, {
    read: ElementRef,
  });

  constructor() {
    afterRenderEffect((onCleanup) => {
      const page = this.content().nativeElement;
      if (this.waits() || !this.currentClub().club || !this.newsfeed().length) return;
      let [isLeft, end] = [false, () => {}];
      void page.getScrollElement().then((scroller) => {
        if (!isLeft) {
          end = keepNews(page, scroller);
        }
      });
      onCleanup(() => {
        isLeft = true;
        end();
      });
    });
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

  /** Hides the advert for Brivel Rewards. If the person has dismissed it, it never appears again. */
  protected async updateRewards(answer: 'clicked' | 'dismissed'): Promise<void> {
    this.showRewards.set(false);
    if (answer === 'clicked') {
      await this.rewards.open();
    } else {
      this.userActions.record('dismissedBrivelRewardsAdvert');
    }
  }

  private load(panels: Panel[], turn = Promise.resolve()) {
    const known = loadedPanels(panels);
    if (known.length) return signal(known).asReadonly();
    const parts = lazySignal(() => turn.then(() => Promise.all(panels.map((panel) => panel()))));
    return computed(() => parts() ?? []);
  }
}
