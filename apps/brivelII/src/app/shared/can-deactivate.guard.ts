import { Location } from '@angular/common';
import { inject, Injectable } from '@angular/core';
import { type CanDeactivate, NavigationCancel, NavigationStart, Router } from '@angular/router';
import { ignoreUnsavedChanges, mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { first } from 'rxjs';

/** A page that can stop people from leaving it, for example because of unsaved changes. */
export interface AsksBeforeLeaving {
  /** Returns true if the person may leave the page. */
  canDeactivate(): boolean | Promise<boolean>;
}

@Injectable({ providedIn: 'root' })
export class CanDeactivateGuard implements CanDeactivate<Partial<AsksBeforeLeaving> | null> {
  private readonly location = inject(Location);
  private readonly router = inject(Router);

  async canDeactivate(page: Partial<AsksBeforeLeaving> | null): Promise<boolean> {
    const { trigger, finalUrl } = this.router.currentNavigation() ?? {};
    if (mustDiscardDrafts() || ((await page?.canDeactivate?.()) ?? true)) {
      if (page) {
        ignoreUnsavedChanges(page);
      }
      return true;
    }
    if (trigger === 'popstate' && finalUrl) {
      this.keepHistory(this.router.url, finalUrl.toString());
    }
    return false;
  }

  /**
   * Repairs the browser history after a refused step back, because the router overwrites the entry before this page.
   */
  private keepHistory(here: string, before: string): void {
    // Repair it as soon as the navigation is over. Otherwise a second step back would leave the app.
    const isOver = (event: unknown) => event instanceof NavigationCancel || event instanceof NavigationStart;
    this.router.events.pipe(first(isOver)).subscribe((event) => {
      if (event instanceof NavigationStart) return;
      this.location.replaceState(before);
      this.location.go(here);
    });
  }
}
