import { effect, inject, Injector, Service, signal } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { lacksGuardian } from '@common/members';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { distinctUntilChanged, filter, first, map, of, switchMap, take, withLatestFrom } from 'rxjs';
import { AREA_SLOTS, type Job } from '../area-slots';
import { AppNameService } from '../platform/data/app-name.service';
import { LanguageService } from '../platform/data/language.service';
import { PlatformService } from '../platform/data/platform.service';
import { SeoService } from '../platform/data/seo.service';
import { loadVersionTimestamp } from '../platform/data/version-timestamp';
import { isChunkLoadError, waitForRetry } from '../session/data/app-error-handler';
import { SUPPORT_CLUB } from '../session/data/club.service';
import { takePendingPath } from '../session/data/pending-path';
import { renderPath } from '../session/data/render-order';
import { UserAccountService } from '../session/data/user-account.service';
import { RequestError } from '../session/data/websocket.service';
import { FirstViewService } from '../shared/data/first-view.service';

/** How long the splash screen fades out, as in `index.html`. */
const FADE_OUT_MS = 300;

/** Does everything that has to happen outside the pages when the app starts and when somebody signs in. */
@Service()
export class StartService {
  private readonly injector = inject(Injector);
  private readonly firstView = inject(FirstViewService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(PlatformService);
  private readonly router = inject(Router);
  private readonly seo = inject(SeoService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly account = inject(UserAccountService);
  private readonly isVimbly = inject(AppNameService).isVimbly();

  /** When this version of the app was built, in seconds since 1970. */
  readonly versionTimestamp = signal<number | undefined>(undefined);

  constructor() {
    this.translateDefaultTitle();
    removeSplashScreen();
    // An automated browser is rendering a page of a website, so there is nobody who could read a message.
    if (location.pathname === renderPath) return;

    if (this.platform.isNative) {
      void this.runJob(() => this.prepareDevice());
    }
    this.openPendingPath();
    for (const { start } of this.slots) {
      void this.runJob(start);
    }
    void this.runJob(
      this.firstView.delayUntilFirstPageVisible(async (app) => {
        const { OpenedPageService } = await import('./opened-page.service');
        app.get(OpenedPageService);
      }),
    );
    void this.runJob(
      this.firstView.delayUntilFirstPageVisible(async () => {
        await import('../platform/data/overlay-controllers');
      }),
    );
    this.account.isAuthenticated.pipe(first(Boolean)).subscribe(() => void this.runJobsOnceSignedIn());
    this.reportFirstView();
    this.startAgainAfterInterruption();
    this.runChecksAfterSignIn();
    this.askMinorsForGuardian();
    void this.setVersionTimestamp();
  }

  /** Sets the window's title, and again when the language changes, unless a page has set its own title meanwhile. */
  private translateDefaultTitle(): void {
    let replaceableTitle = document.title;
    effect(() => {
      this.language.current();
      if (document.title !== replaceableTitle) return;

      this.showDefaultTitle();
      replaceableTitle = document.title;
    });
  }

  private async runJobsOnceSignedIn(): Promise<void> {
    await this.firstView.firstPageVisible;
    void this.runJob(async (app) => {
      const { LostRightsService } = await import('./lost-rights.service');
      app.get(LostRightsService);
    });
    for (const { onceSignedIn } of this.slots) {
      void this.runJob(onceSignedIn);
    }
  }

  /** Reports that the first page is visible. Home does this by itself when it has loaded its data. */
  private reportFirstView(): void {
    const firstNavigation = this.router.events.pipe(first((event) => event instanceof NavigationEnd));
    firstNavigation.subscribe(() => {
      const isHome = this.router.url.startsWith('/app/dashboard');
      if (isHome) {
        this.firstView.reportFirstPageReadyLater();
      } else {
        this.firstView.reportFirstPageReady();
      }
    });
  }

  /**
   * Safari ends all downloads when the person leaves the page. If the first page wasn't complete yet, it would stay empty
   * when they return, so the app starts again.
   */
  private startAgainAfterInterruption(): void {
    window.addEventListener('pageshow', ({ persisted: hasReturned }) => {
      if (hasReturned && !this.firstView.isFirstPageVisible()) {
        location.reload();
      }
    });
  }

  /** The app's own title, for pages without one. */
  defaultTitle(): string {
    return this.isVimbly ? 'Vimbly' : this.language.text('seo.siteTitle');
  }

  private showDefaultTitle(): void {
    const description = this.isVimbly ? 'Or die trying' : this.language.text('seo.siteDescription');
    this.seo.setTitle([this.defaultTitle()]).setDescription(description);
  }

  private async prepareDevice(): Promise<void> {
    const { StatusBar } = await import('@capacitor/status-bar');
    await StatusBar.show();
    if (!this.isVimbly) return;

    // Vimbly's native app shows a splash screen until its texts have loaded. This service starts after that.
    const { SplashScreen } = await import('@capacitor/splash-screen');
    await SplashScreen.hide({ fadeOutDuration: 500 });
  }

  /**
   * Opens the page that a link names behind "?logMeIn=". If the last start ended at an unknown address, it opens that
   * one again.
   */
  private openPendingPath(): void {
    const { path } = takePendingPath(location.href);
    if (path) {
      setTimeout(() => void this.navigation.navigateRoot(path), 500);
    }
  }

  /**
   * After each sign-in, runs the checks of all areas when home is visible. They run one after another, so that their
   * questions don't appear at the same time.
   */
  private runChecksAfterSignIn(): void {
    const enterApp = this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd && event.urlAfterRedirects.startsWith('/app')),
      take(1),
    );
    const signIns = this.account.isAuthenticated.pipe(filter(Boolean));
    const signInsWithOpenApp = signIns.pipe(
      switchMap(() => {
        const isInApp = this.router.url.startsWith('/app');
        return isInApp ? of(true) : enterApp;
      }),
    );
    signInsWithOpenApp.subscribe(async () => {
      // The sign-in page may have set its own title.
      this.showDefaultTitle();
      await this.firstView.firstPageVisible;
      const checks = this.slots.flatMap((slots) => slots.checks ?? []);
      for (const check of checks) {
        await this.runJob(check);
      }
    });
  }

  /** Asks members under 18 for a guardian. They need one in each club. */
  private askMinorsForGuardian(): void {
    const { clubService, member } = this.account;
    const guardianStates = member.pipe(
      filter((user) => !!user),
      filter(({ address }) => !!address),
      withLatestFrom(clubService.currentClub),
      map(([user, club]) => ({
        memberKey: `${user.userAccountId} ${user.addressBookId}`,
        needsGuardian: this.needsGuardian(user, club),
      })),
      // A member is asked again if the club has learned only now that they are under 18.
      distinctUntilChanged(
        (previous, current) =>
          previous.memberKey === current.memberKey && previous.needsGuardian === current.needsGuardian,
      ),
    );
    guardianStates.pipe(filter(({ needsGuardian }) => needsGuardian)).subscribe(() => {
      for (const { guardianPrompt } of this.slots) {
        void this.runJob(guardianPrompt);
      }
    });
  }

  private needsGuardian(user: CurrentUser, { club, addressBookId }: ClubRecord): boolean {
    // Somebody who was signed in by a link in an email can't add anybody before they have logged in.
    const canAddGuardian = club !== SUPPORT_CLUB && !this.account.isSignedInByLink;
    return canAddGuardian && lacksGuardian(user, addressBookId);
  }

  /** Runs a job of an area. An error in it must not stop the other jobs. */
  private async runJob(job: Job | undefined): Promise<void> {
    try {
      await job?.(this.injector);
    } catch (error) {
      if (error instanceof RequestError) {
        // There may be no connection. The job runs again when the app starts the next time.
        console.warn(error.message);
      } else if (isChunkLoadError(error)) {
        console.warn(error.message);
        void waitForRetry(error).then(() => this.runJob(job));
      } else {
        console.error(error);
      }
    }
  }

  private async setVersionTimestamp(): Promise<void> {
    const timestamp = await loadVersionTimestamp();
    if (!timestamp) {
      console.log('No versionTimestamp');
      return;
    }

    this.versionTimestamp.set(timestamp);
    console.log('This build time is', new Date(timestamp * 1000));
  }
}

/** Removes the splash screen that `index.html` shows until the app has started. */
function removeSplashScreen(): void {
  const splashScreen = document.getElementById('splash-screen');
  if (!splashScreen) return;

  splashScreen.style.opacity = '0';
  setTimeout(() => splashScreen.remove(), FADE_OUT_MS);
}
