/*
 * Keeps three things in step on a phone: the tabs, the header and a row of slides that scrolls
 * sideways. The index in `MobileHomeService` is the shared state. Taps on a tab, events from the
 * header and finished swipes write to it, and a subscription scrolls the row to whatever index it
 * emits. The club's tab is the exception, because it navigates to another route. On that route the
 * same component shows the club's panel without tabs or slides.
 */
import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime, fromEvent } from 'rxjs';
import { ClubTabService } from '../data/club-tab.service';
import { DashboardComponent } from './dashboard.component';

/**
 * The time in milliseconds without a movement after which a swipe has ended. Older phones have no `scrollend` event.
 */
const SWIPE_END_DELAY_MS = 120;
/** The index of the club's page, which has its own tab. */
const CLUB_TAB_INDEX = 2;

/**
 * The home page of a phone, on which people can swipe between the dashboard and the notifications. With `clubPage`, it
 * shows the club's page instead.
 */
@Component({
  selector: 'app-mobile-slides',
  imports: [ionic, DashboardComponent, MobileHeaderComponent, NgComponentOutlet, TranslatePipe],
  template: `
    <app-mobile-header
      [currentUser]="currentUser()"
      [currentClub]="currentClub()"
      [currentTabIndex]="clubPage() ? undefined : currentSlide()"
      (tabChange)="slides.setMobileSlide($event)"
    />
    @if (clubPage()) {
      <div class="homeSlides">
        <div class="ion-page"><ng-container [ngComponentOutlet]="club() ?? null" /></div>
      </div>
    } @else {
      <ion-segment [value]="currentSlide()" (ionChange)="segmentChanged($event.detail.value)">
        @for (tab of tabs(); track tab.index) {
          <ion-segment-button [value]="tab.index">
            <ion-label>{{ tab.key | translate }}</ion-label>
          </ion-segment-button>
        }
      </ion-segment>
      <div #slideRow class="homeSlides">
        <app-dashboard [currentUser]="currentUser()" [currentClub]="currentClub()" />
        <div class="ion-page"><ng-container [ngComponentOutlet]="notifications() ?? null" /></div>
      </div>
    }
  `,
  styleUrl: './mobile-slides.component.css',
  host: { class: 'ion-page' },
})
export class MobileSlidesComponent {
  private readonly account = inject(UserAccountService);
  private readonly navigation = inject(NavController);
  private readonly language = inject(LanguageService);
  private readonly slots = inject(AREA_SLOTS);
  protected readonly slides = inject(MobileHomeService);

  readonly clubPage = input(false);

  /**
   * With `requireSync`, the user and the club must be available on subscription, otherwise
   * `toSignal` throws. In return, the signals are never undefined before a first value.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentSlide = toSignal(this.slides.getMobileSlides(), { initialValue: 0 });
  private readonly showClub = inject(ClubTabService).showClub;
  /** The tabs at the top. A club with a single team has no page of its own. */
  protected readonly tabs = computed(() => [
    { index: 0, key: 'tabs.home' },
    { index: 1, key: 'tabs.notifications' },
    ...(this.showClub() ? [{ index: CLUB_TAB_INDEX, key: 'tabs.club' }] : []),
  ]);
  /**
   * The template reads one of these two panels, depending on `clubPage`. Until its component has
   * loaded, the outlet gets null and stays empty.
   */
  protected readonly notifications = this.loadPanel('notifications');
  protected readonly club = this.loadPanel('club');
  private readonly slideRow = viewChild<ElementRef<HTMLElement>>('slideRow');

  constructor() {
    const destroyRef = inject(DestroyRef);
    // The row must be rendered before it can be scrolled or measured. This callback runs outside
    // the injection context, so `takeUntilDestroyed` needs the `destroyRef` that was injected
    // above.
    afterNextRender(() => {
      this.slides
        .getMobileSlides()
        .pipe(takeUntilDestroyed(destroyRef))
        .subscribe((index) => this.scrollToSlide(index));

      const slideRow = this.slideRow()?.nativeElement;
      // On the club's page the template has no row, so there are no swipes to listen to.
      if (!slideRow) return;

      // Each scroll event restarts the delay, also during the smooth scrolling after a tap. The
      // slide is therefore read when the row has come to rest, and not halfway.
      fromEvent(slideRow, 'scroll')
        .pipe(debounceTime(SWIPE_END_DELAY_MS), takeUntilDestroyed(destroyRef))
        .subscribe(() => this.selectVisibleSlide(slideRow));
    });
  }

  protected segmentChanged(index: unknown): void {
    // The row has two slides, with the indexes 0 and 1. Index 2 has no place in it, so it must not
    // reach the service from here.
    if (index === CLUB_TAB_INDEX) {
      void this.navigation.navigateRoot('/app/club');
    } else {
      this.slides.setMobileSlide(Number(index));
    }
  }

  /** Updates the selected tab after a swipe. */
  private selectVisibleSlide(slideRow: HTMLElement): void {
    const slideWidth = slideRow.clientWidth;
    // A hidden row has a width of 0, and dividing by it would give no usable index.
    if (slideWidth) {
      // Picks the nearest slide. With a width of 390, a position of 250 gives 0.64 and selects
      // slide 1, while 150 gives 0.38 and selects slide 0.
      const visibleSlide = Math.round(slideRow.scrollLeft / slideWidth);
      this.slides.setMobileSlide(visibleSlide);
    }
  }

  private scrollToSlide(index: number): void {
    const slideRow = this.slideRow()?.nativeElement;
    // Slides are as wide as the row, so slide 1 starts at 390 if the row is 390 wide. After a
    // swipe, the row is already there and doesn't move.
    slideRow?.scrollTo({ left: index * slideRow.clientWidth, behavior: 'smooth' });
  }

  private loadPanel(name: 'notifications' | 'club') {
    // If several areas provide this panel, the first one in the order of the slots wins.
    const loadComponent = this.slots.map(({ home }) => home?.[name]).find(Boolean);
    if (!loadComponent) return signal(undefined).asReadonly();

    // Load all texts first, because the panel belongs to another area.
    return lazySignal(() => this.language.loadAllTexts().then(loadComponent));
  }
}
