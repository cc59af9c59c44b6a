/*
 * Checks which routes are built for a changed page, and in which order. The tasks are plain data
 * made from pages, labels and the menu, so no server is needed and small partial records are
 * enough. An article's tags lead to its team, from there to the parent sections, and finally to
 * the shared news lists.
 */
import type { ContactLabel } from '@common/wire/contacts';
import type { MenuItem, SiteMenu, SitePage } from '@common/wire/website';
import { expect, it } from 'vitest';
import {
  createListTasks,
  createPageAndListTasks,
  createPageTask,
  createTeamTask,
  findInitialPages,
} from './publish-routes';

/**
 * The timestamp marks the article as already published, so no task for the list of addresses is
 * added to the expected routes.
 */
const article = (url: string, team: number) =>
  ({
    url,
    title: url,
    template: 'News article',
    lastPublishedTimestamp: 1,
    data: {
      tags: [
        { type: 'label', tagTitle: 'News', tagDataId: null },
        { type: 'Team', tagTitle: 'Otters', tagDataId: team },
      ],
    },
  }) as SitePage;
/**
 * Without hasCalendar and hasSquad, this team has just two pages: teams/team/7 and
 * teams/team/7/news.
 */
const team = {
  contactLabelId: 7,
  name: 'Otters',
  sitesData: { public: true, hasNews: true, teamPage: { recentNews: true } },
} as unknown as ContactLabel;

it('publishes an article before the lists that link to it', () => {
  const [first, ...lists] = createPageAndListTasks(article('one', 7), [], [team]);
  expect(first?.pages).toEqual(['page=one&np=true']);
  expect(lists).not.toHaveLength(0);
});

it('publishes the matches and news of a competition together with its page', () => {
  const page = { ...article('cup', 7), template: 'Competition' };
  const routes = ['cup', 'cup/compCalendar', 'cup/compNews'].map((url) => `page=${url}&np=true`);
  expect(createPageTask(page).pages).toEqual(routes);
});

it('updates the pages of the section that the article’s team belongs to', () => {
  // The parent id 0 matches no label, which ends the climb from team 7 to section 3.
  const section = { ...team, contactLabelId: 3, name: 'Juniors', parentContactLabelId: 0 };
  const routes = createPageAndListTasks(
    article('one', 7),
    [],
    [section, { ...team, parentContactLabelId: 3 }],
  );
  expect(routes.flatMap(({ pages }) => pages)).toContain('page=teams/team/3/news&np=true');
});

it('publishes each list of news only once, even if several articles were changed', () => {
  const changed = [article('one', 7), article('two', 7)];
  // The second article adds nothing, as its routes are already planned by the first. No page has
  // the template "News", so the task for news pages is left without routes and is dropped.
  const routes = (tasks: Parameters<typeof createListTasks>[3]) =>
    createListTasks(changed, changed, [team], tasks).flatMap(({ pages }) => pages);
  const news = ['partial=partials/latestNews.ejs', 'partial=partials/latestHomeNews.ejs'];
  const own = ['page=teams/team/7&np=true', 'page=teams/team/7/news&np=true'];
  expect(routes(changed.map(createPageTask))).toEqual([...own, ...news]);
  // If the team itself is published, too, its pages don't have to be updated again.
  expect(routes([createTeamTask(team)])).toEqual(news);
});

it('publishes the pages in the menu together with the first article of a website', () => {
  const item = (page: string, subMenuItems?: MenuItem[]) => ({ page, subMenuItems }) as MenuItem;
  const menu = {
    mainMenu: [item('', [item('', [item('history')])])],
    header: { menuLinks: [], joinLink: item('') },
    footer: { colOneLinks: [], colTwoLinks: [], joinLink: item('') },
  } as unknown as SiteMenu;
  // The home page counts as filled in automatically because of its template. Both other pages are
  // written by hand, so only "history", three levels deep in the menu, is included.
  const page = (url: string, template: string) => ({ url, template, data: {} }) as SitePage;
  const pages = [page('/', 'home'), page('history', 'Information'), page('notes', 'Information')];
  expect(findInitialPages(pages, menu).map(({ url }) => url)).toEqual(['/', 'history']);
});
