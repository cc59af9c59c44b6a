import { Injectable } from '@angular/core';
import type { Location } from '@angular/common';
import type { CanDeactivate } from '@angular/router';

/** A page that wants a say before it is left, such as one with unsaved changes. */
export interface AsksBeforeLeaving {
  /** True lets the person go. */
  canDeactivate(): boolean | Promise<boolean>;
}

/** After a refused way back the router names the entry before this page like this page: `here` and `before` mend that. */
export function keepHistory(location: Location, here: string, before: string): void {
  setTimeout(() => {
    location.replaceState(before);
    location.go(here);
  });
}

@Injectable({ providedIn: 'root' })
export class CanDeactivateGuard implements CanDeactivate<Partial<AsksBeforeLeaving> | null> {
  canDeactivate(page: Partial<AsksBeforeLeaving> | null): boolean | Promise<boolean> {
    return page?.canDeactivate?.() ?? true;
  }
}
