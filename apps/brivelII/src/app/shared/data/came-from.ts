import type { Router } from '@angular/router';

/**
 * Whether a page was opened from the one at this address, to which the browser's way back leads then. Who makes something
 * new leaves its form that way: else the form would stay behind them, ready to make another.
 */
export function cameFrom(router: Router, address: string): boolean {
  const turn = router.lastSuccessfulNavigation();
  const isAfter = turn?.trigger === 'imperative' && !turn.extras.replaceUrl;
  return isAfter && turn.previousNavigation?.finalUrl?.toString() === address;
}
