import { Directive, type OnDestroy } from '@angular/core';
import type { Unsubscribable } from 'rxjs';

/**
 * Ends all subscriptions when a component is destroyed. Use it for subscriptions that are started and stopped by hand,
 * and `takeUntilDestroyed()` otherwise.
 */
@Directive()
export abstract class SubscriptionsBase implements OnDestroy {
  private readonly subscriptions: Unsubscribable[] = [];

  /** Adds subscriptions. Undefined entries are ignored. */
  setSubs(list: (Unsubscribable | undefined | null)[]): void {
    this.subscriptions.push(...list.filter((entry) => !!entry));
  }

  ngOnDestroy(): void {
    for (const subscription of this.subscriptions.splice(0)) {
      subscription.unsubscribe();
    }
  }
}
