/*
 * Checks that links kept as plain data still lead somewhere. It gathers the links from chats,
 * search, club tools and onboarding slides, and compares their function names with the known
 * actions and their addresses with the app's routes. Nothing is rendered or called, so the test
 * shows that a target exists, not that it works.
 */
import { clubTools } from '@app/home/data/club-tools';
import { expect, it } from 'vitest';
import { areas, routes } from './app.routes';
import { linkTargets } from './chats/data/link-targets';
import type { PageLink } from './home/data/goto-page.service';
import { hasPage } from './home/data/tabs';
import { searchEntries } from './search/data/entries';
import { managerShortcuts } from './search/data/search-pages';
import { brandingSlide, documentsSlide, tutSlides } from './sign-up/data/onboarding-slides';

it('has a page or an action for everything that the menus, the search and the tour offer', () => {
  // These names count as actions although no area has to list them in its slots. The test takes
  // them as given, so a name that is removed from the app has to be removed here, too.
  const ofHome = ['achievements', 'logout', 'myProfile', 'support', 'switchClub'];
  // Only the keys of the actions are read, so no area's code is loaded. An area without slots or
  // without actions adds nothing.
  const actions = new Set([...ofHome, ...areas.flatMap(({ slots }) => Object.keys(slots?.actions ?? {}))]);
  // Search entries and club tools may have no link, and `?? []` makes `flatMap` drop those. The
  // slides are mapped without this fallback, because each of them is expected to have a link.
  const offered: PageLink[] = [
    ...linkTargets,
    ...searchEntries.flatMap(({ opens }) => opens ?? []),
    ...managerShortcuts,
    ...clubTools.flatMap(({ link }) => link ?? []),
    ...[...tutSlides, brandingSlide, documentsSlide].map(({ link }) => link),
  ];
  // A link is reported if its function is unknown or if either of its addresses has no page. Both
  // addresses are checked, so a good `appPath` doesn't hide a wrong `desktopPath`. Fields that are
  // missing or empty are skipped.
  const leadsNowhere = offered.filter(
    ({ funcName, appPath, desktopPath }) =>
      (funcName && !actions.has(funcName)) ||
      [appPath, desktopPath].some((path) => path && !leadsToPage(path)),
  );
  // Comparing the list itself, and not its length, makes a failing test print the links that lead
  // nowhere.
  expect(leadsNowhere).toEqual([]);
});

/**
 * Addresses below `/app/` are looked up with `hasPage`, without that prefix. All others have to
 * equal the path of a top-level route exactly, so a route with a parameter matches only its
 * literal text, such as `/:id`.
 */
function leadsToPage(address: string): boolean {
  // The query isn't part of a route, so it is cut off first: `/app/chats?id=5` becomes
  // `/app/chats`, and `hasPage` then gets `chats`.
  const [path = ''] = address.split('?');
  // The slash at the end matters. `/app` alone, or an address such as `/apple`, is compared with
  // the top-level routes instead.
  const isInApp = path.startsWith('/app/');
  return isInApp
    ? hasPage(path.replace('/app/', ''), routes)
    : routes.some((route) => `/${route.path}` === path);
}
