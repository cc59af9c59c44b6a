import {
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  type Type,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SeoService } from '@app/platform/data/seo.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { isExistingEvent } from '@common/events';
import type { CheckInLocationData } from '@common/wire/check-in';
import type { CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, fromEvent, merge, timer } from 'rxjs';
import { KestroLogoComponent } from '../components/kestro-logo.component';
import { CheckInService } from '../data/check-in.service';
import { CheckinPage } from './checkin.page';

/** The greeting disappears after this time, or after a tap. */
const GREETING_DURATION_MS = 3000;
const GREETING_ANIMATION_MS = 500;
/** How long to wait until a remembered person is signed in. After that, they check in as a visitor. */
const SIGN_IN_TIMEOUT_MS = 5000;

/** The page to which a venue's QR code leads. Anybody can check in here. */
@Component({
  selector: 'app-checkin-main',
  imports: [ionic, ClubCrestComponent, KestroLogoComponent, SafePipe, TranslatePipe],
  templateUrl: './checkin-main.page.html',
  styleUrl: './checkin-main.page.css',
  host: { class: 'ion-page' },
})
export class CheckinMainComponent {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly checkIns = inject(CheckInService);
  private readonly language = inject(LanguageService);
  private readonly seo = inject(SeoService);

  readonly locationShortCode = input('');

  protected readonly steps: Type<unknown> = CheckinPage;
  private readonly user = toSignal(this.account.currentUser);
  protected readonly currentUser = computed(() => (this.user()?.userAccountId ? this.user() : undefined));
  protected readonly location = signal<CheckInLocationData | undefined>(undefined);
  protected readonly club = computed(() => this.location()?.club);
  /** Whether the code belongs to no venue. */
  protected readonly isUnknownCode = signal(false);
  /** Whether the greeting has begun to disappear. */
  protected readonly isGreetingLeaving = signal(false);
  protected readonly isGreetingGone = signal(false);
  private readonly stack = viewChild(IonNav);
  private isOpen = false;

  constructor() {
    this.fitPageToWindow();
    fromEvent(window, 'popstate')
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.stepBack());
    effect(() => {
      this.language.current();
      const title = this.language.text('kestro.checkIn');
      this.seo.setTitle([this.club() ? `${title} ${this.club()?.title}` : title]);
    });
    // While the person signs in, the app takes the colours of their own club, so restore those of the venue.
    this.account.clubService.currentClub.pipe(takeUntilDestroyed()).subscribe(() => {
      const data = untracked(this.location);
      if (data && this.isOpen) {
        this.checkIns.setLocationData(data);
      }
    });
  }

  ionViewWillEnter(): void {
    this.isOpen = true;
    void this.loadVenue();
  }

  ionViewWillLeave(): void {
    this.isOpen = false;
  }

  protected async exit(): Promise<void> {
    await this.checkIns.returnToDashboard();
  }

  /** Removes the greeting, so that the person can check in. */
  protected hideGreeting(): void {
    if (!this.club() || this.isGreetingLeaving()) return;

    this.isGreetingLeaving.set(true);
    setTimeout(() => this.isGreetingGone.set(true), GREETING_ANIMATION_MS);
  }

  private async stepBack(): Promise<void> {
    const stack = this.stack();
    const canGoBack = await stack?.canGoBack();
    if (canGoBack) {
      await stack?.pop();
    }
  }

  private async loadVenue(): Promise<void> {
    const user = await this.waitForUser();
    try {
      const data = await this.checkIns.getCheckInData(this.locationShortCode(), user);
      if (!data) {
        await this.showInvalidCode();
        return;
      }

      // Change to the venue's club, because it knows the person's children. If the person isn't a member, nothing
      // changes.
      this.account.clubService.nextCurrentClub(data.club.club);
      const eventFixtures = data.eventFixtures.filter(isExistingEvent);
      const location = { ...data, eventFixtures };
      this.checkIns.setLocationData(location);
      this.location.set(location);
      setTimeout(() => this.hideGreeting(), GREETING_DURATION_MS);
    } catch (error) {
      console.warn('The venue could not be loaded', error);
      await this.showConnectionError();
    }
  }

  /** If there is a stored login, waits until the person is signed in. */
  private async waitForUser(): Promise<CurrentUser> {
    const storedLogin = await firstValueFrom(this.account.observeNativeStorage());
    if (storedLogin) {
      const isSignedIn = this.account.isAuthenticated.pipe(filter(Boolean));
      await firstValueFrom(merge(isSignedIn, timer(SIGN_IN_TIMEOUT_MS)));
    }
    return this.account.getCurrentUser();
  }

  private async showInvalidCode(): Promise<void> {
    this.isUnknownCode.set(true);
    await this.alerts.showMessage('kestro.invalid.header', 'kestro.invalid.message');
    if (this.currentUser()) {
      await this.exit().catch(() => undefined);
    }
  }

  private async showConnectionError(): Promise<void> {
    await this.alerts.showMessage('poorInternetConnection', 'pleaseTryAgain', 'Ok', {
      backdropDismiss: false,
    });
    location.reload();
  }

  /**
   * Sets the height of the page to the visible part of the window, because phones also count the browser's own bars.
   */
  private fitPageToWindow(): void {
    const { style } = document.documentElement;
    const isIOS15 = navigator.userAgent.includes('iPhone OS 15');
    if (isIOS15) {
      style.height = '100vh';
      style.setProperty('--app-height', 'calc(100vh - env(safe-area-inset-bottom))');
      return;
    }

    const updateHeight = () => style.setProperty('--app-height', `${innerHeight}px`);
    updateHeight();
    fromEvent(window, 'resize').pipe(takeUntilDestroyed()).subscribe(updateHeight);
  }
}
