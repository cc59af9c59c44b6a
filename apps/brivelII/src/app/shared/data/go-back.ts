import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { NavController } from '@ionic/angular/nav-controller';
import { filter } from 'rxjs';

/** What a turn says that leads back: the page that it leaves isn't where the next one was opened from. */
const backwards = 'backwards';

/**
 * Whether a page was opened from the one at this address, to which the browser's way back leads then. Who makes something
 * new leaves its form that way: else the form would stay behind them, ready to make another.
 */
export function wasOpenedFrom(router: Router, address: string): boolean {
  const turn = router.lastSuccessfulNavigation();
  const isAfter = turn?.trigger === 'imperative' && !turn.extras.replaceUrl;
  return isAfter && turn.previousNavigation?.finalUrl?.toString() === address;
}

/** Goes to the page before. False when there is none, as after a link led here. */
export async function tryGoBack(router: Router, navigation: NavController): Promise<boolean> {
  const here = router.url;
  await navigation.pop().catch(() => undefined);
  return router.url !== here;
}

/**
 * For a list whose records open from it: leads to where it was opened from, or `above` it for who came by a link. The
 * page before may be one of its own records, which would lead here again, or may not be in the app.
 */
export function createListBackHandler(above: () => string): () => Promise<void> {
  const [router, navigation] = [inject(Router), inject(NavController)];
  let own: string | undefined;
  let opener: string | undefined;
  router.events
    .pipe(
      filter((event) => event instanceof NavigationEnd),
      takeUntilDestroyed(),
    )
    .subscribe(({ urlAfterRedirects: here }) => {
      // Who comes back to one of its records from elsewhere went there from here.
      const isAtList = !own || here.split('?')[0] === own;
      const list = (own ??= listOf(here));
      const turn = router.lastSuccessfulNavigation();
      const before = turn?.previousNavigation?.finalUrl?.toString() ?? '';
      const isOpened = isAtList && turn?.trigger === 'imperative' && turn.extras.info !== backwards;
      if (isOpened && before.startsWith('/app/') && !`${before.split('?')[0]}/`.startsWith(`${list}/`)) {
        opener = before;
      }
    });
  return async () => {
    if (opener && wasOpenedFrom(router, opener)) {
      navigation.back();
    } else {
      await navigation.navigateBack(opener ?? above(), { info: backwards });
    }
  };
}

/** The list of which a record is open. */
const listOf = (url: string) => url.replace(/\?.*|\/(open|details)(-md)?\/.*/, '');
