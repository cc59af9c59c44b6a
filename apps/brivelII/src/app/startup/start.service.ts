import { effect, inject, Injectable, Injector, signal } from '@angular/core';
import { NavigationEnd, Router } from '@angular/router';
import { lacksGuardian } from '@common/members';
import { NavController } from '@ionic/angular/nav-controller';
import { distinctUntilChanged, filter, first, map, switchMap, take, withLatestFrom } from 'rxjs';
import { AREA_SLOTS, type Job } from '../area-slots';
import { AppNameService } from '../platform/data/app-name.service';
import { LanguageService } from '../platform/data/language.service';
import { PlatformService } from '../platform/data/platform.service';
import { SeoService } from '../platform/data/seo.service';
import { isChunkLoadError, waitForRetry } from '../session/data/app-error-handler';
import { SUPPORT_CLUB } from '../session/data/club.service';
import { takePendingPath } from '../session/data/pending-path';
import { renderPath } from '../session/data/render-order';
import { UserAccountService } from '../session/data/user-account.service';
import { RequestError } from '../session/data/websocket.service';
import { FirstViewService } from '../shared/data/first-view.service';

/** Does everything that has to happen outside the pages when the app starts and when somebody signs in. */
@Injectable({ providedIn: 'root' })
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
    let general = document.title;
    effect(() => {
      this.language.current();
      // If a page has opened before all texts had loaded, it may have set the title itself.
      if (document.title !== general) return;
      this.showDefaultTitle();
      general = document.title;
    });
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
      this.firstView.after(async (app) => {
        const { OpenedPageService } = await import('./opened-page.service');
        app.get(OpenedPageService);
      }),
    );
    this.account.isAuthenticated.pipe(first(Boolean)).subscribe(async () => {
      await this.firstView.shown;
      void this.runJob(async (app) => {
        const { LostRightsService } = await import('./lost-rights.service');
        app.get(LostRightsService);
      });
      for (const { onceSignedIn } of this.slots) {
        void this.runJob(onceSignedIn);
      }
    });
    // Home reports by itself when it is visible. Other pages load what they need.
    this.router.events.pipe(first((event) => event instanceof NavigationEnd)).subscribe(() => {
      if (this.router.url.startsWith('/app/dashboard')) {
        this.firstView.showSoon();
      } else {
        this.firstView.show();
      }
    });
    this.runChecksAfterSignIn();
    this.askMinorsForGuardian();
    void this.loadVersionTimestamp();
  }

  /** The app's own title, for pages without one. */
  defaultTitle(): string {
    return this.isVimbly ? 'Vimbly' : this.language.text('seo.siteTitle');
  }

  private showDefaultTitle(): void {
    this.seo
      .setTitle([this.defaultTitle()])
      .setDescription(this.isVimbly ? 'Or die trying' : this.language.text('seo.siteDescription'));
  }

  private async prepareDevice(): Promise<void> {
    const { StatusBar } = await import('@capacitor/status-bar');
    await StatusBar.show();
    if (!this.isVimbly) return;
    // Vimbly's native app shows its splash screen until the texts have loaded. They have now.
    const { SplashScreen } = await import('@capacitor/splash-screen');
    await SplashScreen.hide({ fadeOutDuration: 500 });
  }

  /** Opens the page that a link names behind "?logMeIn=", or tries an unknown address of the last start again. */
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
    const inApp = this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd && event.urlAfterRedirects.startsWith('/app')),
      take(1),
    );
    this.account.isAuthenticated
      .pipe(
        filter(Boolean),
        switchMap(() => (this.router.url.startsWith('/app') ? [true] : inApp)),
      )
      .subscribe(async () => {
        // The sign-in page may have set its own title.
        this.showDefaultTitle();
        await this.firstView.shown;
        for (const check of this.slots.flatMap(({ checks }) => checks ?? [])) {
          await this.runJob(check);
        }
      });
  }

  /** Asks members under 18 for a guardian. They need one in each club. */
  private askMinorsForGuardian(): void {
    const { clubService, member } = this.account;
    member
      .pipe(
        filter((user) => !!user),
        filter(({ address }) => !!address),
        withLatestFrom(clubService.currentClub),
        map(([user, { club, addressBookId }]) => ({
          who: `${user.userAccountId} ${user.addressBookId}`,
          // Somebody who was signed in by a link in an email can't add anybody before they have logged in.
          lacks:
            club !== SUPPORT_CLUB && !this.account.isSignedInByLink && lacksGuardian(user, addressBookId),
        })),
        // The club may have learned only now how old the member is.
        distinctUntilChanged((one, next) => one.who === next.who && one.lacks === next.lacks),
        filter(({ lacks }) => lacks),
      )
      .subscribe(() => {
        for (const { guardianPrompt } of this.slots) {
          void this.runJob(guardianPrompt);
        }
      });
  }

  private async runJob(job: Job | undefined): Promise<void> {
    try {
      await job?.(this.injector);
    } catch (error) {
      // A request may fail without a connection. The job then runs again at the next start.
      if (error instanceof RequestError) {
        console.warn(error.message);
      } else if (isChunkLoadError(error)) {
        console.warn(error.message);
        void waitForRetry(error).then(() => this.runJob(job));
      } else {
        console.error(error);
      }
    }
  }

  private async loadVersionTimestamp(): Promise<void> {
    const answer = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
    const built = answer?.ok ? Number(await answer.text()) : 0;
    if (!built) return console.log('No versionTimestamp');
    this.versionTimestamp.set(built);
    console.log('This build time is', new Date(built * 1000));
  }
}

/** Removes the splash screen that `index.html` shows until the app has started. */
function removeSplashScreen(): void {
  const splash = document.getElementById('splash-screen');
  if (!splash) return;
  splash.style.opacity = '0';
  setTimeout(() => splash.remove(), 300);
}
