import { inject, Injector, runInInjectionContext, Service } from '@angular/core';
import { type ActivatedRouteSnapshot, Router, UrlTree } from '@angular/router';
import { NavController } from '@ionic/angular/nav-controller';
import { debounceTime, filter, firstValueFrom, startWith } from 'rxjs';
import { LanguageService } from '../platform/data/language.service';
import { ToastService } from '../platform/data/toast.service';
import { ClubService } from '../session/data/club.service';
import { RightsService } from '../session/data/rights.service';
import { isRightsGuard } from '../session/guards/rights.guard';
import { ModalService } from '../shared/modal.service';

/** The delay in milliseconds before the rights are checked, because a change of roles arrives in several records. */
const RIGHTS_CHECK_DELAY_MS = 500;

/**
 * Leaves a page when the person doesn't have the right for it any more. The page may have opened with old data from the
 * device, or the person may have lost their role since.
 */
@Service()
export class LostRightsService {
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);
  /** The page about which the person has been told. They may still be there because of unsaved changes. */
  private reportedUrl = '';

  constructor() {
    inject(RightsService)
      .loadedRights.pipe(debounceTime(RIGHTS_CHECK_DELAY_MS))
      .subscribe(() => void this.leaveForbiddenPage());
  }

  /** If the person may no longer see the current page, tells them so and opens another page. */
  private async leaveForbiddenPage(): Promise<void> {
    await this.waitForNavigation();
    const { url } = this.router;
    const redirect = await this.findRedirect();
    if (!redirect) {
      this.reportedUrl = '';
      return;
    }
    const hasLeftPage = this.router.url !== url;
    if (hasLeftPage) return;

    // Without this message, the person wouldn't know why they are asked about unsaved changes.
    await this.explainLostRight(url);
    const areModalsClosed = await this.modals.dismissAll();
    if (!areModalsClosed) {
      // The person has decided to stay, so the app leaves the page when their dialog closes.
      document.addEventListener('ionModalDidDismiss', () => void this.leaveForbiddenPage(), { once: true });
      return;
    }
    await this.navigation.navigateRoot(redirect);
  }

  /** Waits until no page is being opened. */
  private async waitForNavigation(): Promise<void> {
    const isIdle = () => !this.router.currentNavigation();
    await firstValueFrom(this.router.events.pipe(startWith(undefined), filter(isIdle)));
  }

  private async explainLostRight(url: string): Promise<void> {
    if (this.reportedUrl === url) return;

    this.reportedUrl = url;
    await this.language.loadAllTexts();
    const { title: club } = this.clubs.getCurrentClub();
    void this.toasts.presentToastWithOptions(this.language.text('session.lostRight', { club }));
  }

  /** The address to which a guard of the open page would send the person now, if there is one. */
  private async findRedirect(): Promise<UrlTree | undefined> {
    const state = this.router.routerState.snapshot;
    let route: ActivatedRouteSnapshot | null = state.root;
    while (route) {
      const guards = (route.routeConfig?.canActivate ?? []) as object[];
      for (const guard of guards.filter(isRightsGuard)) {
        const currentRoute = route;
        const result = await runInInjectionContext(this.injector, () => guard(currentRoute, state));
        if (result instanceof UrlTree) return result;
      }
      route = route.firstChild;
    }
    return undefined;
  }
}
