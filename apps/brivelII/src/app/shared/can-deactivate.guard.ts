import { Location } from '@angular/common';
import { inject, Service } from '@angular/core';
import { type CanDeactivate, NavigationCancel, NavigationStart, Router } from '@angular/router';
import { ignoreUnsavedChanges, mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { first } from 'rxjs';

/** A page that can stop people from leaving it, for example because of unsaved changes. */
export interface AsksBeforeLeaving {
  /** Returns true if the person may leave the page. */
  canDeactivate(): boolean | Promise<boolean>;
}

@Service()
export class CanDeactivateGuard implements CanDeactivate<Partial<AsksBeforeLeaving> | null> {
  private readonly location = inject(Location);
  private readonly router = inject(Router);

  async canDeactivate(page: Partial<AsksBeforeLeaving> | null): Promise<boolean> {
    const navigation = this.router.currentNavigation();
    if (await mayLeave(page)) {
      if (page) {
        ignoreUnsavedChanges(page);
      }
      return true;
    }
    const isStepBack = navigation?.trigger === 'popstate';
    if (isStepBack && navigation.finalUrl) {
      this.repairHistory(this.router.url, navigation.finalUrl.toString());
    }
    return false;
  }

  /**
   * Repairs the browser history after a page has refused a step back. The router has then already overwritten the
   * history entry before this page.
   */
  private repairHistory(currentUrl: string, previousUrl: string): void {
    // Do this as soon as the navigation has ended. Otherwise a second step back would leave the app.
    const isOver = (event: unknown) => event instanceof NavigationCancel || event instanceof NavigationStart;
    this.router.events.pipe(first(isOver)).subscribe((event) => {
      const isNextNavigation = event instanceof NavigationStart;
      if (isNextNavigation) return;

      this.location.replaceState(previousUrl);
      this.location.go(currentUrl);
    });
  }
}

async function mayLeave(page: Partial<AsksBeforeLeaving> | null): Promise<boolean> {
  if (mustDiscardDrafts()) return true;
  const canDeactivate = await page?.canDeactivate?.();
  return canDeactivate ?? true;
}
