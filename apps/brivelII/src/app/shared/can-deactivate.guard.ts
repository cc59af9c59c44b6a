import { Location } from '@angular/common';
import { inject, Injectable } from '@angular/core';
import { type CanDeactivate, NavigationCancel, NavigationStart, Router } from '@angular/router';
import { ignoreUnsavedChanges, mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { first } from 'rxjs';

/** A page that wants a say before it is left, such as one with unsaved changes. */
export interface AsksBeforeLeaving {
  /** True lets the person go. */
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

  /** After a refused way back the router names the entry before this page like this page. */
  private keepHistory(here: string, before: string): void {
    // At once: who goes back again in between would leave the app.
    const isOver = (event: unknown) => event instanceof NavigationCancel || event instanceof NavigationStart;
    this.router.events.pipe(first(isOver)).subscribe((event) => {
      if (event instanceof NavigationStart) return;
      this.location.replaceState(before);
      this.location.go(here);
    });
  }
}
