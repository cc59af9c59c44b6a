import type { Router } from '@angular/router';
import type { NavController } from '@ionic/angular/nav-controller';

/**
 * Whether a page was opened from the one at this address, to which the browser's way back leads then. Who makes something
 * new leaves its form that way: else the form would stay behind them, ready to make another.
 */
export function cameFrom(router: Router, address: string): boolean {
  const turn = router.lastSuccessfulNavigation();
  const isAfter = turn?.trigger === 'imperative' && !turn.extras.replaceUrl;
  return isAfter && turn.previousNavigation?.finalUrl?.toString() === address;
}

/** Goes to the page before. False when there is none, as after a link led here. */
export async function steppedBack(router: Router, navigation: NavController): Promise<boolean> {
  const here = router.url;
  await navigation.pop().catch(() => undefined);
  return router.url !== here;
}
