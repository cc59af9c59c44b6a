import { parseUrl } from '@common/parse-url';
import { isPublicPage } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { PageTag, RedirectLink, SiteMenu, SitePage, SponsorList } from '@common/wire/website';
import { mapMenuLinks } from './menu-tree';
import { withoutLeadingSlash } from './site-links';

/** A step of publishing, which is shown as a row in the list of progress. */
export interface PublishTask {
  /** A text or a translation key. */
  taskTitle: string;
  /** Replaces "{name}" in the title. */
  name?: string;
  /** What the sites server has to build, such as "page=club-news&np=true". */
  pages: string[];
  /** Undefined while the task is waiting, then whether it was successful. */
  status?: boolean;
  /** The reason for a failure, as a text or a translation key. */
  reason?: string;
  /** The address of the page that is marked as published afterwards. */
  path?: string;
  page?: SitePage;
  /** The team that the pages belong to. */
  contactLabel?: ContactLabel;
  /**
   * True if the task builds the parts that all pages share, such as the header. Afterwards, the sponsors and the menu
   * are marked as published.
   */
  genericPartials?: boolean;
  /** True if only the lists on these pages are updated. Other unpublished changes of the pages stay unpublished. */
  updatesOnlyLists?: boolean;
  /** True if the task updates the list of the website's addresses, and builds no page. */
  isRoutesFile?: boolean;
}

export type PublishStatusItem =
  | { type: 'Page'; data: SitePage }
  | { type: 'Team'; data: ContactLabel }
  | { type: 'Sponsor'; data: SponsorList }
  | { type: 'Menu'; data: SiteMenu | undefined };

export interface PublishTimes {
  editedTimestamp?: number;
  lastPublishedTimestamp?: number;
}

export function needsPublishing({ editedTimestamp, lastPublishedTimestamp }: PublishTimes = {}): boolean {
  return !lastPublishedTimestamp || !editedTimestamp || editedTimestamp > lastPublishedTimestamp;
}

/** All parts of the website that were changed since they were last published. */
export function itemsToPublish(
  pages: readonly SitePage[],
  labels: readonly ContactLabel[],
  sponsors: SponsorList,
  menu: SiteMenu | undefined,
): PublishStatusItem[] {
  const changedPages = pages.filter((page) => needsPublishing(page) && isPublicPage(page));
  const changedTeams = labels.filter(({ sitesData }) => sitesData?.public && needsPublishing(sitesData));
  const items: PublishStatusItem[] = [
    ...changedPages.map((page) => ({ type: 'Page' as const, data: page })),
    ...changedTeams.map((team) => ({ type: 'Team' as const, data: team })),
  ];
  if (needsPublishing(sponsors)) {
    items.push({ type: 'Sponsor', data: sponsors });
  }
  if (needsPublishing(menu)) {
    items.push({ type: 'Menu', data: menu });
  }
  return items;
}

/** Returns the name of a changed part of the website, or the key of its name. */
export function publishItemTitle(item: PublishStatusItem): string {
  if (item.type === 'Page') return createPageTask(item.data).taskTitle;
  return item.type === 'Team' ? item.data.name : createSharedPartsTask().taskTitle;
}

/** The text with which the sites server is asked to build the page at this address. */
export const pageRoute = (url: string) => `page=${url}&np=true`;
export const teamPath = (id: number) => `teams/team/${id}`;
const partialRoutes = (...names: string[]) => names.map((name) => `partial=partials/${name}.ejs`);
const escapedPartialRoutes = (...names: string[]) => names.map((name) => `partial=partials%2F${name}.ejs`);

export const createRoutesFileTask = (): PublishTask => ({
  taskTitle: 'website.publish.routes',
  pages: [],
  isRoutesFile: true,
});

export const createSharedPartsTask = (): PublishTask => ({
  taskTitle: 'website.publish.shared',
  pages: partialRoutes(
    'header',
    'home-header',
    'menu',
    'sponsors',
    'headlineSponsors',
    'footer',
    'contact-form-pop',
  ),
  genericPartials: true,
});

/** The routes of the pages with a competition's matches and news. These pages have no records of their own. */
function competitionRoutes({ template, url }: SitePage): string[] {
  const isCompetition = ['Competition', 'NVPlay'].includes(template);
  if (!isCompetition) return [];
  return [pageRoute(`${url}/compCalendar`), pageRoute(`${url}/compNews`)];
}

export function createPageTask(page: SitePage): PublishTask {
  const isNotFoundPage = page.template === '404';
  const routes = [pageRoute(page.url)];
  // The home page has a header of its own, which is built separately.
  if (page.url === '/') {
    routes.push(...partialRoutes('home-header'));
  }
  routes.push(...competitionRoutes(page));
  return {
    taskTitle: isNotFoundPage ? 'website.publish.notFound' : page.title || page.pageName,
    pages: routes,
    path: page.url,
    page,
  };
}

/** The task that publishes all public pages of a team. */
export function createTeamTask(contactLabel: ContactLabel): PublishTask {
  const { contactLabelId, name } = contactLabel;
  const routes = teamPageUrls(contactLabel).map((url) => pageRoute(url));
  return { taskTitle: name, pages: routes, path: teamPath(contactLabelId), contactLabel };
}

export function teamPageUrls({ contactLabelId, sitesData }: ContactLabel): string[] {
  const teamUrl = teamPath(contactLabelId);
  const urls = [teamUrl];
  if (sitesData?.hasCalendar) {
    urls.push(`${teamUrl}/calendar`);
  }
  if (sitesData?.hasNews) {
    urls.push(`${teamUrl}/news`);
  }
  if (sitesData?.hasSquad) {
    urls.push(`${teamUrl}/squad`);
  }
  return urls;
}

/** The templates of pages that people write themselves. Pages with other templates are filled in automatically. */
const WRITTEN_TEMPLATES = ['Information', 'News', 'News article'];

/**
 * The pages that have to be published together with the first article of a new website: the home page, the pages in the
 * menu, and those that are filled in automatically. Empty if the home page is already published.
 */
export function findInitialPages(pages: readonly SitePage[], menu?: SiteMenu): SitePage[] {
  const homePage = pages.find(({ url }) => url === '/');
  if (!homePage || homePage.lastPublishedTimestamp) return [];

  const urlsInMenu = menu ? findLinkedUrls(menu) : new Set<string>();
  return pages.filter((page) => {
    const isUnpublished = !page.lastPublishedTimestamp;
    const isFilledAutomatically = !WRITTEN_TEMPLATES.includes(page.template);
    const isInMenu = urlsInMenu.has(withoutLeadingSlash(page.url));
    const hasAddress = !!page.url.trim();
    return isUnpublished && (isFilledAutomatically || isInMenu) && hasAddress && isPublicPage(page);
  });
}

/** The addresses of all pages to which the menu, the header and the footer lead. */
function findLinkedUrls(menu: SiteMenu): Set<string> {
  const urls = new Set<string>();
  mapMenuLinks(menu, (item) => {
    if (!item.externalDestination) {
      urls.add(withoutLeadingSlash(item.page));
    }
    return item;
  });
  return urls;
}

/**
 * The tasks that publish a page and all lists in which it appears. With `withoutItself`, only the lists are published.
 */
export function createPageAndListTasks(
  page: SitePage,
  allPages: readonly SitePage[],
  labels: readonly ContactLabel[],
  { withoutItself = false } = {},
): PublishTask[] {
  const tags = page.data.tags ?? [];
  const tasks: PublishTask[] = [];
  // Publish the page first, so that no list links to a missing page.
  const hasAddress = !!page.url.trim();
  if (hasAddress && !withoutItself) {
    tasks.push(createPageTask(page));
  }
  tasks.push(
    ...findTaggedTeams(tags, labels).flatMap((team) => createTeamListTasks(team)),
    ...createCompetitionListTasks(tags, allPages),
    ...createNewsListTasks(tags, allPages),
  );
  const isNewAddress = !page.lastPublishedTimestamp;
  if (isNewAddress) {
    tasks.push(createRoutesFileTask());
  }
  return tasks;
}

/** The teams and sections that an article is about. A team's news also appears on the pages of its section. */
function findTaggedTeams(tags: readonly PageTag[], labels: readonly ContactLabel[]): ContactLabel[] {
  const findLabel = (id: number | null | undefined) =>
    labels.find(({ contactLabelId }) => contactLabelId === id);
  const teams = new Set<ContactLabel>();
  for (const { type, tagDataId } of tags) {
    // A tag of the type "label" is only a word, such as "News".
    const taggedTeam = type === 'label' ? undefined : findLabel(tagDataId);
    // Each season has its own copy of a team. Use the copy for the new season, if there is one.
    const copyForNewSeason = taggedTeam?.newSeasonId ? findLabel(taggedTeam.newSeasonId) : undefined;
    let team = copyForNewSeason ?? taggedTeam;
    while (team && !teams.has(team)) {
      teams.add(team);
      team = findLabel(team.parentContactLabelId);
    }
  }
  return [...teams];
}

/** The tasks that update the lists of news on a team's public pages. */
function createTeamListTasks({ contactLabelId, name, sitesData }: ContactLabel): PublishTask[] {
  if (!sitesData?.public) return [];

  const teamUrl = teamPath(contactLabelId);
  const newsUrl = `${teamUrl}/news`;
  const tasks: PublishTask[] = [];
  if (sitesData.teamPage?.recentNews) {
    tasks.push({ taskTitle: name, pages: [pageRoute(teamUrl)], path: teamUrl, updatesOnlyLists: true });
  }
  if (sitesData.hasNews) {
    tasks.push({
      taskTitle: 'website.publish.teamNews',
      name,
      pages: [pageRoute(newsUrl)],
      path: newsUrl,
      updatesOnlyLists: true,
    });
  }
  return tasks;
}

/** The tasks that update the pages of competitions which show news with these tags. */
function createCompetitionListTasks(tags: readonly PageTag[], allPages: readonly SitePage[]): PublishTask[] {
  const taggedIds = tags.flatMap(({ tagDataId }) => tagDataId ?? []);
  const competitions = allPages.filter(({ template, data }) => {
    const showsNews = taggedIds.some((id) => data.newsSectionIds?.includes(id));
    return template === 'Competition' && showsNews;
  });
  return competitions.flatMap(({ title, url }) => [
    { taskTitle: title, pages: [pageRoute(url)], path: url, updatesOnlyLists: true },
    {
      taskTitle: 'website.publish.calendarOf',
      name: title,
      pages: [pageRoute(`${url}/compCalendar`)],
      updatesOnlyLists: true,
    },
    {
      taskTitle: 'website.publish.newsOf',
      name: title,
      pages: [pageRoute(`${url}/compNews`)],
      updatesOnlyLists: true,
    },
  ]);
}

/** The tasks that update the club's latest news and its news pages, if the tags contain "News". */
function createNewsListTasks(tags: readonly PageTag[], allPages: readonly SitePage[]): PublishTask[] {
  const isNews = tags.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');
  if (!isNews) return [];

  const newsPages = allPages.filter(({ template, url }) => template === 'News' && url.trim());
  return [
    { taskTitle: 'website.publish.latestNews', pages: partialRoutes('latestNews', 'latestHomeNews') },
    {
      taskTitle: 'website.publish.newsPages',
      pages: newsPages.map(({ url }) => pageRoute(url)),
      updatesOnlyLists: true,
    },
  ];
}

/**
 * The tasks that publish all lists in which the changed pages appear. Lists that are already part of `tasks` are left
 * out.
 */
export function createListTasks(
  changedPages: readonly SitePage[],
  allPages: readonly SitePage[],
  labels: readonly ContactLabel[],
  tasks: readonly PublishTask[],
): PublishTask[] {
  const plannedRoutes = new Set(tasks.flatMap(({ pages }) => pages));
  const listTasks = changedPages.flatMap((page) =>
    createPageAndListTasks(page, allPages, labels, { withoutItself: true }),
  );
  return listTasks.flatMap((task) => {
    const newRoutes = task.pages.filter((route) => !plannedRoutes.has(route));
    for (const route of newRoutes) {
      plannedRoutes.add(route);
    }
    return newRoutes.length ? [{ ...task, pages: newRoutes }] : [];
  });
}

/** The tasks that publish a single page with its parts, and the list of the website's addresses. */
export function createSinglePageTasks(
  url: string,
  page: SitePage | undefined,
  labels: readonly ContactLabel[],
): PublishTask[] {
  const isHomePage = url === '/';
  const tasks: PublishTask[] = [];
  if (url.trim()) {
    const route = isHomePage ? 'page=/' : pageRoute(url);
    tasks.push({ taskTitle: url, pages: [route], path: url, page });
  }
  const teamOfLastSeason = findTeamOfLastSeason(url, labels);
  if (teamOfLastSeason) {
    tasks.push({
      taskTitle: 'website.publish.lastSeason',
      name: teamOfLastSeason.name,
      pages: [pageRoute(teamPath(teamOfLastSeason.contactLabelId))],
    });
  }
  if (page?.template === 'Competition') {
    const name = page.pageName;
    tasks.push(
      { taskTitle: 'website.publish.calendarOf', name, pages: [pageRoute(`${url}/compCalendar`)] },
      { taskTitle: 'website.publish.newsOf', name, pages: [pageRoute(`${url}/compNews`)] },
    );
  }
  if (isHomePage) {
    tasks.push(...createHomePartTasks());
  }
  tasks.push(createRoutesFileTask());
  return tasks;
}

/** If this is the address of a team's page, finds the record that the team had in the last season. */
function findTeamOfLastSeason(url: string, labels: readonly ContactLabel[]): ContactLabel | undefined {
  const [, teamId] = /teams\/team\/(\d+)$/.exec(url) ?? [];
  return teamId ? labels.find(({ newSeasonId }) => newSeasonId === Number(teamId)) : undefined;
}

/** The tasks that build the parts of the home page, such as the latest news and the sponsors. */
const createHomePartTasks = (): PublishTask[] => [
  {
    taskTitle: 'website.publish.latestNews',
    pages: escapedPartialRoutes('latestNews', 'latestHomeNews'),
  },
  {
    taskTitle: 'website.publish.panelsA',
    pages: escapedPartialRoutes('home-header', 'contact-form-pop', 'promoFeed'),
  },
  {
    taskTitle: 'website.publish.panelsB',
    pages: escapedPartialRoutes('sponsors', 'homeUpcoming', 'homeResults', 'headlineSponsors'),
  },
];

export interface RedirectRule {
  from: string;
  to: string;
  status: 301;
}

/** Redirects old addresses to the pages that replace them. An address that still has a page isn't redirected. */
export function createRedirectRules(
  pages: readonly SitePage[],
  links: readonly RedirectLink[],
): RedirectRule[] {
  const currentUrls = new Set(pages.map(({ url }) => withLeadingSlash(url)));
  const rules = [
    ...pages.flatMap(({ currentSiteUrl, url }) =>
      currentSiteUrl ? [createRedirectRule(currentSiteUrl, url)] : [],
    ),
    ...links.flatMap(({ oldLink, newLink }) =>
      oldLink && newLink ? [createRedirectRule(oldLink, newLink)] : [],
    ),
  ];
  return rules
    .filter(({ from, to }) => {
      const hasPage = currentUrls.has(from);
      return from !== '/' && from !== to && !hasPage;
    })
    .sort((first, second) => second.from.length - first.from.length);
}

const createRedirectRule = (oldUrl: string, newUrl: string): RedirectRule => ({
  from: withLeadingSlash(pathAndQuery(oldUrl)),
  to: withLeadingSlash(newUrl),
  status: 301,
});

const withLeadingSlash = (address: string) =>
  address === '/' ? address : `/${withoutLeadingSlash(address)}`;

/**
 * Matches an address that starts with a domain, such as "club.example/about". A file name such as "index.php" isn't a
 * domain.
 */
const DOMAIN_START = /^(www\.|(?![^/]*\.(php|html?|aspx?|jsp)\/)[\w-]+(\.[\w-]+)+\/.)/i;

/** The path of an address and its query, because many old websites only differ in the query from page to page. */
function pathAndQuery(address: string): string {
  const fullAddress = address.trim().replace(DOMAIN_START, 'https://$&');
  const hasDomain = fullAddress.includes('http');
  if (!hasDomain) return fullAddress;

  const { pathname = '', search = '' } = parseUrl(fullAddress) ?? {};
  return pathname + search;
}
