import { Injectable } from '@angular/core';
import type { CanDeactivate } from '@angular/router';

/** A page that wants a say before it is left, such as one with unsaved changes. */
export interface AsksBeforeLeaving {
  /** True lets the person go. */
  canDeactivate(): boolean | Promise<boolean>;
}

@Injectable({ providedIn: 'root' })
export class CanDeactivateGuard implements CanDeactivate<Partial<AsksBeforeLeaving> | null> {
  canDeactivate(page: Partial<AsksBeforeLeaving> | null): boolean | Promise<boolean> {
    return page?.canDeactivate?.() ?? true;
  }
}
