import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { NavController } from '@ionic/angular/nav-controller';
import { filter } from 'rxjs';

/**
 * Marks a navigation that goes back. After it, the previous page isn't the one from which the current page was opened.
 */
const BACK_NAVIGATION = 'backwards';

/**
 * Whether the current page was opened from this address, so that the browser's back button leads there. Forms for new
 * records use this after saving: if the form stayed in the browser history, people could return to it and create the
 * record twice.
 */
export function wasOpenedFrom(router: Router, address: string): boolean {
  const navigation = router.lastSuccessfulNavigation();
  const isNewPage = navigation?.trigger === 'imperative' && !navigation.extras.replaceUrl;
  return isNewPage && navigation.previousNavigation?.finalUrl?.toString() === address;
}

/** Goes to the previous page. Returns false if there is none, for example because a link opened the app here. */
export async function tryGoBack(router: Router, navigation: NavController): Promise<boolean> {
  const previousUrl = router.url;
  await navigation.pop().catch(() => undefined);
  return router.url !== previousUrl;
}

/**
 * Creates the action of a list's back button. It leads to the page from which the list was opened, or to `fallbackUrl`
 * if there is none. The browser's previous page might be one of the list's own records. `areaUrl` is for a list that
 * other pages open at one of its records. It's the address with which the list and its records begin.
 */
export function createListBackHandler(fallbackUrl: () => string, areaUrl?: string): () => Promise<void> {
  const router = inject(Router);
  const navigation = inject(NavController);
  let listUrl = areaUrl;
  let openerUrl: string | undefined;

  const isInArea = (url: string) => !!areaUrl && isWithin(url, areaUrl);
  const rememberOpener = (currentUrl: string) => {
    // Ignore navigations to one of the list's records. People may return there from a page that they had opened from
    // the record itself.
    const isAtList = !listUrl || withoutQuery(currentUrl) === listUrl || isInArea(currentUrl);
    listUrl ??= listUrlOf(currentUrl);
    const lastNavigation = router.lastSuccessfulNavigation();
    const isGoingBack = lastNavigation?.extras.info === BACK_NAVIGATION;
    const isOpened = isAtList && lastNavigation?.trigger === 'imperative' && !isGoingBack;
    const previousUrl = lastNavigation?.previousNavigation?.finalUrl?.toString() ?? '';
    const isFromList = isWithin(previousUrl, listUrl);
    if (isOpened && previousUrl.startsWith('/app/') && !isFromList) {
      openerUrl = previousUrl;
    }
  };
  router.events
    .pipe(
      filter((event) => event instanceof NavigationEnd),
      takeUntilDestroyed(),
    )
    .subscribe(({ urlAfterRedirects }) => rememberOpener(urlAfterRedirects));

  return async () => {
    if (openerUrl && wasOpenedFrom(router, openerUrl)) {
      navigation.back();
    } else {
      await navigation.navigateBack(openerUrl ?? fallbackUrl(), { info: BACK_NAVIGATION });
    }
  };
}

const withoutQuery = (url: string) => url.replace(/\?.*/, '');
const isWithin = (url: string, parentUrl: string) => `${withoutQuery(url)}/`.startsWith(`${parentUrl}/`);

/** The address of the list to which an open record belongs. */
const listUrlOf = (url: string) => url.replace(/\?.*|\/(open|details)(-md)?\/.*/, '');
