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
const GREETS = 3000;
const LEAVES = 500;
/** How long to wait until a remembered person is signed in. After that, they check in as a visitor. */
const SIGNED_IN_BY = 5000;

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
  protected readonly isLost = signal(false);
  protected readonly leaving = signal(false);
  protected readonly gone = signal(false);
  private readonly stack = viewChild(IonNav);
  private isOpen = false;

  constructor() {
    this.fitWindow();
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
    void this.load();
  }

  ionViewWillLeave(): void {
    this.isOpen = false;
  }

  protected async exit(): Promise<void> {
    await this.checkIns.returnToDashboard();
  }

  protected begin(): void {
    if (!this.club() || this.leaving()) return;
    this.leaving.set(true);
    setTimeout(() => this.gone.set(true), LEAVES);
  }

  private async stepBack(): Promise<void> {
    const stack = this.stack();
    if (await stack?.canGoBack()) {
      await stack?.pop();
    }
  }

  private async load(): Promise<void> {
    const user = await this.whoIsHere();
    try {
      const data = await this.checkIns.getCheckInData(this.locationShortCode(), user);
      if (!data) return await this.sayInvalid();
      // Change to the venue's club, because it knows the person's children. If the person isn't a member, nothing
      // changes.
      this.account.clubService.nextCurrentClub(data.club.club);
      const eventFixtures = data.eventFixtures.filter(isExistingEvent);
      const location = { ...data, eventFixtures };
      this.checkIns.setLocationData(location);
      this.location.set(location);
      setTimeout(() => this.begin(), GREETS);
    } catch (error) {
      console.warn('The venue could not be loaded', error);
      await this.sayUnreachable();
    }
  }

  private async whoIsHere(): Promise<CurrentUser> {
    const isKnown = await firstValueFrom(this.account.observeNativeStorage());
    const signedIn = this.account.isAuthenticated.pipe(filter(Boolean));
    if (isKnown) {
      await firstValueFrom(merge(signedIn, timer(SIGNED_IN_BY)));
    }
    return this.account.getCurrentUser();
  }

  private async sayInvalid(): Promise<void> {
    this.isLost.set(true);
    await this.alerts.showMessage('kestro.invalid.header', 'kestro.invalid.message');
    if (this.currentUser()) {
      await this.exit().catch(() => undefined);
    }
  }

  private async sayUnreachable(): Promise<void> {
    await this.alerts.showMessage('poorInternetConnection', 'pleaseTryAgain', 'Ok', {
      backdropDismiss: false,
    });
    location.reload();
  }

  /**
   * Sets the height of the page to the visible part of the window, because phones also count the browser's own bars.
   */
  private fitWindow(): void {
    const { style } = document.documentElement;
    if (navigator.userAgent.includes('iPhone OS 15')) {
      style.height = '100vh';
      style.setProperty('--app-height', 'calc(100vh - env(safe-area-inset-bottom))');
      return;
    }
    const fit = () => style.setProperty('--app-height', `${innerHeight}px`);
    fit();
    fromEvent(window, 'resize').pipe(takeUntilDestroyed()).subscribe(fit);
  }
}
