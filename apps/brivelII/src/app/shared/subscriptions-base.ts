import { Directive, type OnDestroy } from '@angular/core';
import type { Unsubscribable } from 'rxjs';

/** For owners that start and stop streams by hand. Elsewhere `takeUntilDestroyed()` is shorter. */
@Directive()
export abstract class SubscriptionsBase implements OnDestroy {
  private readonly subscriptions: Unsubscribable[] = [];

  /** Entries that were never started may be missing. */
  setSubs(list: (Unsubscribable | undefined | null)[]): void {
    this.subscriptions.push(...list.filter((entry) => !!entry));
  }

  ngOnDestroy(): void {
    for (const subscription of this.subscriptions.splice(0)) {
      subscription.unsubscribe();
    }
  }
}
