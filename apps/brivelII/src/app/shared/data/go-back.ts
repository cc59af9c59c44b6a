import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { NavController } from '@ionic/angular/nav-controller';
import { filter } from 'rxjs';

/** Marks navigations that go back. The page that they leave didn't open the next one. */
const backwards = 'backwards';

/**
 * Whether the current page was opened from this address, so that the browser's back button leads there. Forms for new
 * records check this after saving. If they stayed in the browser history, people could return to them and create the
 * record twice.
 */
export function wasOpenedFrom(router: Router, address: string): boolean {
  const turn = router.lastSuccessfulNavigation();
  const isAfter = turn?.trigger === 'imperative' && !turn.extras.replaceUrl;
  return isAfter && turn.previousNavigation?.finalUrl?.toString() === address;
}

/** Goes to the previous page. Returns false if there is none, for example because a link opened the app here. */
export async function tryGoBack(router: Router, navigation: NavController): Promise<boolean> {
  const here = router.url;
  await navigation.pop().catch(() => undefined);
  return router.url !== here;
}

/**
 * Creates the action of a list's back button. It leads to the page from which the list was opened, or to `above` if
 * there is none. The browser's previous page might be one of the list's own records, or not in the app.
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
      // Only consider navigations to the list itself. If people return to one of its records from another page, they
      // had left from there.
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

/** The address of the list to which an open record belongs. */
const listOf = (url: string) => url.replace(/\?.*|\/(open|details)(-md)?\/.*/, '');
