import { inject, Injectable, Injector, runInInjectionContext } from '@angular/core';
import { type ActivatedRouteSnapshot, type GuardResult, Router, type UrlTree } from '@angular/router';
import { NavController } from '@ionic/angular/nav-controller';
import { debounceTime, filter, firstValueFrom, startWith } from 'rxjs';
import { LanguageService } from '../platform/data/language.service';
import { ToastService } from '../platform/data/toast.service';
import { ClubService } from '../session/data/club.service';
import { RightsService } from '../session/data/rights.service';
import { isByRights } from '../session/guards/rights.guard';
import { ModalService } from '../shared/modal.service';

/** A change of the club's roles arrives in several records. */
const PAUSE = 500;

/**
 * Leaves a page for which the person lacks the right by now. The device opens it with what it knew of them, and they may
 * lose their post while it is open.
 */
@Injectable({ providedIn: 'root' })
export class LostRightsService {
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);
  /** The page of which they know already. They may have stayed there. */
  private told = '';

  constructor() {
    inject(RightsService)
      .loadedRights.pipe(debounceTime(PAUSE))
      .subscribe(() => void this.look());
  }

  private async look(): Promise<void> {
    const isStill = () => !this.router.currentNavigation();
    await firstValueFrom(this.router.events.pipe(startWith(undefined), filter(isStill)));
    const { url } = this.router;
    const way = await this.wayOut();
    if (!way) {
      this.told = '';
    }
    if (!way || this.router.url !== url) return;

    // Else "Go back without saving?" would come for no reason that they know.
    await this.tell(url);
    if (!(await this.modals.dismissAll())) {
      // They stay with what they wrote there, and leave the page with it.
      document.addEventListener('ionModalDidDismiss', () => void this.look(), { once: true });
      return;
    }
    await this.navigation.navigateRoot(way);
  }

  private async tell(url: string): Promise<void> {
    if (this.told === url) return;
    this.told = url;
    await this.language.loadAllTexts();
    const { title: club } = this.clubs.getCurrentClub();
    void this.toasts.presentToastWithOptions(this.language.text('session.lostRight', { club }));
  }

  /** Where a guard of the open page sends the person now. */
  private async wayOut(): Promise<UrlTree | undefined> {
    const state = this.router.routerState.snapshot;
    for (let route: ActivatedRouteSnapshot | null = state.root; route; route = route.firstChild) {
      for (const guard of (route.routeConfig?.canActivate ?? []) as object[]) {
        if (!isByRights(guard)) continue;
        const open = route;
        const answer = (await runInInjectionContext(this.injector, () => guard(open, state))) as GuardResult;
        if (typeof answer === 'object') return answer as UrlTree;
      }
    }
    return undefined;
  }
}
