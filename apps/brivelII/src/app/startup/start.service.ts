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
import { pendingPath } from '../session/data/pending-path';
import { renderPath } from '../session/data/render-order';
import { UserAccountService } from '../session/data/user-account.service';
import { RequestError } from '../session/data/websocket.service';
import { FirstViewService } from '../shared/data/first-view.service';

/** What happens when the app starts and when somebody signs in, outside any page. */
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

  /** When this copy of the app was built, in seconds since the epoch. */
  readonly versionTimestamp = signal<number | undefined>(undefined);

  constructor() {
    let general = document.title;
    effect(() => {
      this.language.current();
      // A page that opened before all texts were there has named the window itself.
      if (document.title !== general) return;
      this.showTitle();
      general = document.title;
    });
    removeSplash();
    // Nobody is there who could be told or asked anything.
    if (location.pathname === renderPath) return;

    if (this.platform.isNative) {
      void this.run(() => this.startDevice());
    }
    this.openPendingPath();
    for (const { start } of this.slots) {
      void this.run(start);
    }
    void this.run(
      this.firstView.after(async (app) => {
        const { OpenedPageService } = await import('./opened-page.service');
        app.get(OpenedPageService);
      }),
    );
    this.account.isAuthenticated.pipe(first(Boolean)).subscribe(async () => {
      await this.firstView.shown;
      void this.run(async (app) => {
        const { LostRightsService } = await import('./lost-rights.service');
        app.get(LostRightsService);
      });
      for (const { onceSignedIn } of this.slots) {
        void this.run(onceSignedIn);
      }
    });
    // Home says when it is drawn; other pages bring what they need themselves.
    this.router.events.pipe(first((event) => event instanceof NavigationEnd)).subscribe(() => {
      if (this.router.url.startsWith('/app/dashboard')) {
        this.firstView.showSoon();
      } else {
        this.firstView.show();
      }
    });
    this.followSignIns();
    this.followMinors();
    void this.readVersion();
  }

  /** The app's own, for pages without one. */
  title(): string {
    return this.isVimbly ? 'Vimbly' : this.language.text('seo.siteTitle');
  }

  private showTitle(): void {
    this.seo
      .setTitle([this.title()])
      .setDescription(this.isVimbly ? 'Or die trying' : this.language.text('seo.siteDescription'));
  }

  private async startDevice(): Promise<void> {
    const { StatusBar } = await import('@capacitor/status-bar');
    await StatusBar.show();
    if (!this.isVimbly) return;
    // Its shell keeps the splash until the app has its texts, which is now.
    const { SplashScreen } = await import('@capacitor/splash-screen');
    await SplashScreen.hide({ fadeOutDuration: 500 });
  }

  /** A link may ask for a page, or the last start ended at an address that led nowhere. */
  private openPendingPath(): void {
    const { path } = pendingPath(location.href);
    if (path) {
      setTimeout(() => void this.navigation.navigateRoot(path), 500);
    }
  }

  /** Once home is there, the checks of the areas take turns, so that prompts don't pile up. */
  private followSignIns(): void {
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
        // The page by which they came may have had a title of its own.
        this.showTitle();
        await this.firstView.shown;
        for (const check of this.slots.flatMap(({ checks }) => checks ?? [])) {
          await this.run(check);
        }
      });
  }

  /** In each club, a member under 18 needs a guardian there. */
  private followMinors(): void {
    const { clubService, member } = this.account;
    member
      .pipe(
        filter((user) => !!user),
        filter(({ address }) => !!address),
        withLatestFrom(clubService.currentClub),
        map(([user, { club, addressBookId }]) => ({
          who: `${user.userAccountId} ${user.addressBookId}`,
          // Who came by a mailed link can add nobody before they have logged in.
          lacks:
            club !== SUPPORT_CLUB && !this.account.isSignedInByLink && lacksGuardian(user, addressBookId),
        })),
        // The club may learn only now how old somebody is.
        distinctUntilChanged((one, next) => one.who === next.who && one.lacks === next.lacks),
        filter(({ lacks }) => lacks),
      )
      .subscribe(() => {
        for (const { guardianPrompt } of this.slots) {
          void this.run(guardianPrompt);
        }
      });
  }

  private async run(job: Job | undefined): Promise<void> {
    try {
      await job?.(this.injector);
    } catch (error) {
      // Without a connection it has to wait for the next time.
      if (error instanceof RequestError) {
        console.warn(error.message);
      } else if (isChunkLoadError(error)) {
        console.warn(error.message);
        void waitForRetry(error).then(() => this.run(job));
      } else {
        console.error(error);
      }
    }
  }

  private async readVersion(): Promise<void> {
    const answer = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
    const built = answer?.ok ? Number(await answer.text()) : 0;
    if (!built) return console.log('No versionTimestamp');
    this.versionTimestamp.set(built);
    console.log('This build time is', new Date(built * 1000));
  }
}

/** The page draws it until the app can. */
function removeSplash(): void {
  const splash = document.getElementById('splash-screen');
  if (!splash) return;
  splash.style.opacity = '0';
  setTimeout(() => splash.remove(), 300);
}
