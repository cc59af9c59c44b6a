import { NgComponentOutlet } from '@angular/common';
import { Component, inject, input, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { Environment } from '@common/environment';
import type { ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, first, Subject, switchMap } from 'rxjs';
import { DashboardComponent } from '../components/dashboard.component';
import { DayOneService } from '../data/day-one.service';
import { HomeChecksService } from '../data/home-checks.service';
import { LoginTimeOutService } from '../data/login-time-out.service';
import { PlayCricketCheckService } from '../data/play-cricket-check.service';
import { TabShellService } from '../data/tab-shell.service';

const NOTIFICATIONS_SLIDE = 1;

/** The home page, which people see first after signing in. */
@Component({
  selector: 'app-home',
  imports: [DashboardComponent, NgComponentOutlet],
  providers: [DayOneService, HomeChecksService, PlayCricketCheckService],
  templateUrl: './home.page.html',
})
export class HomePage implements ViewDidEnter {
  private readonly account = inject(UserAccountService);
  private readonly checks = inject(HomeChecksService);
  private readonly dayOne = inject(DayOneService);
  private readonly language = inject(LanguageService);
  private readonly slots = inject(AREA_SLOTS);

  /** The code of the club to open, from a link. */
  readonly clubCode = input<string>();

  /** Whether to use the layout for phones. It is the same as for the tabs, even if the phone is rotated. */
  protected readonly isMobile = inject(TabShellService).isMobile;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  /**
   * Whether to show the club's page beside the dashboard on wide screens. Its place is kept free until it is loaded.
   */
  protected readonly hasClubPage = !this.isMobile && this.slots.some(({ home }) => home?.club);
  protected readonly clubPage = this.loadPanel(({ home }) => (this.hasClubPage ? home?.club : undefined));
  protected readonly hasSlides = this.isMobile && Environment.slidesOnPhones;
  protected readonly slides = this.hasSlides
    ? lazySignal(() => import('../components/home-slides.component').then((m) => m.HomeSlidesComponent))
    : signal(undefined).asReadonly();

  private readonly entered = new Subject<void>();

  constructor() {
    const timeOut = inject(LoginTimeOutService);
    timeOut.loginTimeouts
      .pipe(takeUntilDestroyed())
      .subscribe((loginTimeout) => void timeOut.handleTimeout(loginTimeout));

    const { clubService, member } = this.account;
    const linkedClub = inject(LinkedClubService);
    const signedInUser = member.pipe(first((user) => !!user));
    this.entered
      .pipe(
        switchMap(() => linkedClub.switchToClub(this.clubCode(), this)),
        switchMap(() => signedInUser),
        takeUntilDestroyed(),
      )
      .subscribe((user) => void this.checks.askOpenQuestions(user, clubService.getCurrentClub()));
    signedInUser.pipe(takeUntilDestroyed()).subscribe(() => void this.dayOne.openQuickLinksOnFirstDay());
    this.openNotificationsForTeamLinks();
  }

  ionViewDidEnter(): void {
    this.entered.next();
  }

  /** Opens the tab with the notifications when somebody follows a link to a team. */
  private openNotificationsForTeamLinks(): void {
    const slides = inject(MobileHomeService);
    const navigation = inject(NavController);
    slides
      .getMobileSlides()
      .pipe(
        filter((slide) => slide === NOTIFICATIONS_SLIDE && this.isMobile && !this.hasSlides),
        takeUntilDestroyed(),
      )
      .subscribe(() => {
        slides.setMobileSlide(0);
        void navigation.navigateRoot('/app/notifications');
      });
  }

  private loadPanel(choosePanel: (slots: (typeof this.slots)[number]) => Panel | undefined) {
    const loadComponent = this.slots.map(choosePanel).find(Boolean);
    if (!loadComponent) return signal(undefined).asReadonly();

    // Load all texts first, because the page of another area needs more than those of the home page.
    return lazySignal(() => this.language.loadAllTexts().then(loadComponent));
  }
}
