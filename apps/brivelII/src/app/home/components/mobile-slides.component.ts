import { NgComponentOutlet } from '@angular/common';
import { afterNextRender, Component, DestroyRef, ElementRef, inject, input, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { UserAccountService } from '@app/session/data/user-account.service';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { TranslatePipe } from '@ngx-translate/core';
import { EMPTY, from } from 'rxjs';
import { DashboardComponent } from './dashboard.component';

/** A phone's home with the notifications a swipe beside the dashboard; with `clubPage` the club's page in their place. */
@Component({
  selector: 'app-mobile-slides',
  imports: [DashboardComponent, MobileHeaderComponent, NgComponentOutlet, TranslatePipe],
  template: `
    <app-mobile-header
      [currentUser]="currentUser()"
      [currentClub]="currentClub()"
      [currentTabIndex]="clubPage() ? undefined : shown()"
      (tabChange)="slides.setMobileSlide($event)"
    />
    @if (clubPage()) {
      <div class="homeSlides">
        <div class="ion-page"><ng-container [ngComponentOutlet]="club() ?? null" /></div>
      </div>
    } @else {
      <nav class="places" [attr.aria-label]="'tabs.main' | translate">
        @for (name of ['tabs.home', 'tabs.notifications']; track name) {
          <button
            type="button"
            [attr.aria-current]="shown() === $index ? 'true' : null"
            (click)="slides.setMobileSlide($index)"
          >
            <span class="hidden">{{ name | translate }}</span>
          </button>
        }
      </nav>
      <div #track class="homeSlides" (scrollend)="follow()">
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
  private readonly slots = inject(AREA_SLOTS);
  protected readonly slides = inject(MobileHomeService);

  readonly clubPage = input(false);

  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly shown = toSignal(this.slides.getMobileSlides(), { initialValue: 0 });
  protected readonly notifications = this.load('notifications');
  protected readonly club = this.load('club');
  private readonly track = viewChild<ElementRef<HTMLElement>>('track');

  constructor() {
    const destroyed = inject(DestroyRef);
    afterNextRender(() => {
      this.slides
        .getMobileSlides()
        .pipe(takeUntilDestroyed(destroyed))
        .subscribe((index) => this.slideTo(index));
    });
  }

  /** The person swiped. */
  protected follow(): void {
    const track = this.track()?.nativeElement;
    if (track?.clientWidth) this.slides.setMobileSlide(Math.round(track.scrollLeft / track.clientWidth));
  }

  private slideTo(index: number): void {
    const track = this.track()?.nativeElement;
    track?.scrollTo({ left: index * track.clientWidth, behavior: 'smooth' });
  }

  private load(name: 'notifications' | 'club') {
    const panel = this.slots.map(({ home }) => home?.[name]).find(Boolean);
    return toSignal(panel ? from(panel()) : EMPTY);
  }
}
