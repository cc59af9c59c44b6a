import { expect, it } from 'vitest';
import { areas, routes } from './app.routes';
import { linkTargets } from './chats/data/link-targets';
import type { PageLink } from './home/data/goto-page.service';
import { hasPage } from './home/data/tabs';
import { clubTools } from './manage-club/data/club-tools';
import { appPages, managerShortcuts } from './search/data/search-pages';
import { brandingSlide, documentsSlide, tutSlides } from './sign-up/data/onboarding-slides';

it('has a page or an action for everything that the menus, the search and the tour offer', () => {
  const ofHome = ['achievements', 'myProfile', 'support', 'switchClub'];
  const actions = new Set([...ofHome, ...areas.flatMap(({ slots }) => Object.keys(slots?.actions ?? {}))]);
  const offered: PageLink[] = [
    ...linkTargets,
    ...appPages,
    ...managerShortcuts,
    ...clubTools.flatMap(({ link }) => link ?? []),
    ...[...tutSlides, brandingSlide, documentsSlide].map(({ link }) => link),
  ];
  const leadsNowhere = offered.filter(
    ({ funcName, appPath, desktopPath }) =>
      (funcName && !actions.has(funcName)) ||
      [appPath, desktopPath].some((path) => path && !hasPage(path.replace('/app/', ''), routes)),
  );
  expect(leadsNowhere).toEqual([]);
});
