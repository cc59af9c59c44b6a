import { parseUrl } from '@common/parse-url';
import { isPublicPage } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { RedirectLink, SiteMenu, SitePage, SponsorList } from '@common/wire/website';
import { mapLinks } from './menu-tree';
import { plainAddress } from './site-links';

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
  /** True for the parts that all pages share. Afterwards, the sponsors and the menu are marked as published. */
  genericPartials?: boolean;
  /** Only updates the lists on these pages. Other unpublished changes of the pages stay unpublished. */
  isList?: boolean;
  /** Updates the list of the website's addresses instead of a page. */
  isRoutesFile?: boolean;
}

export type PublishStatusItem =
  | { type: 'Page'; data: SitePage }
  | { type: 'Team'; data: ContactLabel }
  | { type: 'Sponsor'; data: SponsorList }
  | { type: 'Menu'; data: SiteMenu | undefined };

export interface Stamped {
  editedTimestamp?: number;
  lastPublishedTimestamp?: number;
}

export function isDue({ editedTimestamp, lastPublishedTimestamp }: Stamped = {}): boolean {
  return !lastPublishedTimestamp || !editedTimestamp || editedTimestamp > lastPublishedTimestamp;
}

/** Everything that was changed since it was last published. */
export function dueItems(
  pages: readonly SitePage[],
  labels: readonly ContactLabel[],
  sponsors: SponsorList,
  menu: SiteMenu | undefined,
): PublishStatusItem[] {
  return [
    ...pages
      .filter((page) => isDue(page) && isPublicPage(page))
      .map((data) => ({ type: 'Page' as const, data })),
    ...labels
      .filter(({ sitesData }) => sitesData?.public && isDue(sitesData))
      .map((data) => ({ type: 'Team' as const, data })),
    ...(isDue(sponsors) ? [{ type: 'Sponsor' as const, data: sponsors }] : []),
    ...(isDue(menu) ? [{ type: 'Menu' as const, data: menu }] : []),
  ];
}

export const pageRoute = (url: string) => `page=${url}&np=true`;
export const teamPath = (id: number) => `teams/team/${id}`;
const partials = (...names: string[]) => names.map((name) => `partial=partials/${name}.ejs`);
const escaped = (...names: string[]) => names.map((name) => `partial=partials%2F${name}.ejs`);

export const routesFile = (): PublishTask => ({
  taskTitle: 'website.publish.routes',
  pages: [],
  isRoutesFile: true,
});

export const sharedParts = (): PublishTask => ({
  taskTitle: 'website.publish.shared',
  pages: partials(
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

/** A competition's matches and news have their own pages, but no records of their own. */
const belowCompetition = ({ template, url }: SitePage) =>
  ['Competition', 'NVPlay'].includes(template)
    ? ['compCalendar', 'compNews'].map((part) => pageRoute(`${url}/${part}`))
    : [];

export const pageTask = (page: SitePage): PublishTask => ({
  taskTitle: page.template === '404' ? 'website.publish.notFound' : page.title || page.pageName,
  pages: [
    pageRoute(page.url),
    // The header of the home page is a separate part, which uses the same record.
    ...(page.url === '/' ? partials('home-header') : []),
    ...belowCompetition(page),
  ],
  path: page.url,
  page,
});

/** Publishes all public pages of a team. */
export function teamTask(contactLabel: ContactLabel): PublishTask {
  const { contactLabelId, name, sitesData } = contactLabel;
  const own = teamPath(contactLabelId);
  const below = [
    sitesData?.hasCalendar && 'calendar',
    sitesData?.hasNews && 'news',
    sitesData?.hasSquad && 'squad',
  ];
  const paths = [own, ...below.flatMap((part) => (part ? [`${own}/${part}`] : []))];
  return { taskTitle: name, pages: paths.map(pageRoute), path: own, contactLabel };
}

/** The types of pages that are written by people. All others are filled in automatically. */
const written = ['Information', 'News', 'News article'];

/**
 * The pages that a new website needs together with its first article: the home page and the pages in the menu. Empty if
 * the home page is already published.
 */
export function firstPages(pages: readonly SitePage[], menu?: SiteMenu): SitePage[] {
  const home = pages.find(({ url }) => url === '/');
  if (!home || home.lastPublishedTimestamp) return [];
  const linked = new Set<string>();
  if (menu) {
    mapLinks(menu, (item) => {
      if (!item.externalDestination) {
        linked.add(plainAddress(item.page));
      }
      return item;
    });
  }
  return pages.filter(
    (page) =>
      !page.lastPublishedTimestamp &&
      (!written.includes(page.template) || linked.has(plainAddress(page.url))) &&
      !!page.url.trim() &&
      isPublicPage(page),
  );
}

/** Publishes a page and everything that lists it. */
export function relatedTasks(
  page: SitePage,
  index: readonly SitePage[],
  labels: readonly ContactLabel[],
  withoutItself = false,
): PublishTask[] {
  const tags = page.data.tags ?? [];
  const find = (id: number | null | undefined) => labels.find(({ contactLabelId }) => contactLabelId === id);
  // News of a team also appear on the pages of its section.
  const shown = new Set<ContactLabel>();
  for (const { type, tagDataId } of tags) {
    const label = type === 'label' ? undefined : find(tagDataId);
    let at = (label?.newSeasonId ? find(label.newSeasonId) : undefined) ?? label;
    for (; at && !shown.has(at); at = find(at.parentContactLabelId)) {
      shown.add(at);
    }
  }
  const teams = [...shown].flatMap(({ contactLabelId: id, name, sitesData }): PublishTask[] => {
    if (!sitesData?.public) return [];
    const path = teamPath(id);
    return [
      ...(sitesData.teamPage?.recentNews
        ? [{ taskTitle: name, pages: [pageRoute(path)], path, isList: true }]
        : []),
      ...(sitesData.hasNews
        ? [
            {
              taskTitle: 'website.publish.teamNews',
              name,
              pages: [pageRoute(`${path}/news`)],
              path: `${path}/news`,
              isList: true,
            },
          ]
        : []),
    ];
  });
  const competitions = index
    .filter(
      ({ template, data }) =>
        template === 'Competition' &&
        tags.some(({ tagDataId }) => tagDataId !== null && data.newsSectionIds?.includes(tagDataId)),
    )
    .flatMap(({ title, url }) => [
      { taskTitle: title, pages: [pageRoute(url)], path: url },
      { taskTitle: 'website.publish.calendarOf', name: title, pages: [pageRoute(`${url}/compCalendar`)] },
      { taskTitle: 'website.publish.newsOf', name: title, pages: [pageRoute(`${url}/compNews`)] },
    ])
    .map((task): PublishTask => ({ ...task, isList: true }));
  const isNews = tags.some(({ type, tagTitle }) => type === 'label' && tagTitle === 'News');
  const indexes = index.filter(({ template, url }) => template === 'News' && url.trim());
  const news: PublishTask[] = isNews
    ? [
        { taskTitle: 'website.publish.latestNews', pages: partials('latestNews', 'latestHomeNews') },
        {
          taskTitle: 'website.publish.newsPages',
          pages: indexes.map(({ url }) => pageRoute(url)),
          isList: true,
        },
      ]
    : [];
  return [
    // Publish the page first, so that no list links to a missing page.
    ...(withoutItself || !page.url.trim() ? [] : [pageTask(page)]),
    ...teams,
    ...competitions,
    ...news,
    ...(page.lastPublishedTimestamp ? [] : [routesFile()]),
  ];
}

/** Publishes the lists that contain these pages, without duplicates and without those in `tasks`. */
export function listingTasks(
  changed: readonly SitePage[],
  index: readonly SitePage[],
  labels: readonly ContactLabel[],
  tasks: readonly PublishTask[],
): PublishTask[] {
  const known = new Set(tasks.flatMap(({ pages }) => pages));
  const related = changed.flatMap((page) => relatedTasks(page, index, labels, true));
  return related.flatMap((task) => {
    const pages = task.pages.filter((route) => !known.has(route));
    for (const route of pages) {
      known.add(route);
    }
    return pages.length ? [{ ...task, pages }] : [];
  });
}

/** Publishes a single page with its parts, and the list of the website's addresses. */
export function singleTasks(
  url: string,
  page: SitePage | undefined,
  labels: readonly ContactLabel[],
): PublishTask[] {
  const isHome = url === '/';
  const [, id] = /teams\/team\/(\d+)$/.exec(url) ?? [];
  const before = id ? labels.find(({ newSeasonId }) => newSeasonId === Number(id)) : undefined;
  const competition = (part: string, taskTitle: string) => ({
    taskTitle: `website.publish.${taskTitle}`,
    name: page?.pageName,
    pages: [pageRoute(`${url}/${part}`)],
  });
  return [
    ...(url.trim() ? [{ taskTitle: url, pages: [isHome ? 'page=/' : pageRoute(url)], path: url, page }] : []),
    ...(before
      ? [
          {
            taskTitle: 'website.publish.lastSeason',
            name: before.name,
            pages: [pageRoute(teamPath(before.contactLabelId))],
          },
        ]
      : []),
    ...(page?.template === 'Competition'
      ? [competition('compCalendar', 'calendarOf'), competition('compNews', 'newsOf')]
      : []),
    ...(isHome
      ? [
          { taskTitle: 'website.publish.latestNews', pages: escaped('latestNews', 'latestHomeNews') },
          {
            taskTitle: 'website.publish.panelsA',
            pages: escaped('home-header', 'contact-form-pop', 'promoFeed'),
          },
          {
            taskTitle: 'website.publish.panelsB',
            pages: escaped('sponsors', 'homeUpcoming', 'homeResults', 'headlineSponsors'),
          },
        ]
      : []),
    routesFile(),
  ];
}

export interface RedirectRule {
  from: string;
  to: string;
  status: 301;
}

/** Redirects old addresses to the pages that replace them. An address that still has a page isn't redirected. */
export function redirectRules(pages: readonly SitePage[], links: readonly RedirectLink[]): RedirectRule[] {
  const live = new Set(pages.map(({ url }) => rooted(url)));
  const pairs = [
    ...pages.flatMap(({ currentSiteUrl, url }) => (currentSiteUrl ? [[currentSiteUrl, url]] : [])),
    ...links.flatMap(({ oldLink, newLink }) => (oldLink && newLink ? [[oldLink, newLink]] : [])),
  ];
  return pairs
    .map(([old = '', now = '']) => ({ from: rooted(pathOf(old)), to: rooted(now), status: 301 as const }))
    .filter(({ from, to }) => from !== '/' && from !== to && !live.has(from))
    .sort((one, other) => other.from.length - one.from.length);
}

const rooted = (address: string) => (address === '/' ? address : `/${plainAddress(address)}`);

/** Recognises an address that starts with a domain, without "https://". "index.php/about" isn't one. */
const host = /^(www\.|(?![^/]*\.(php|html?|aspx?|jsp)\/)[\w-]+(\.[\w-]+)+\/.)/i;

/** The path of an address, including the query, because many old websites use it to distinguish pages. */
function pathOf(address: string): string {
  const old = address.trim().replace(host, 'https://$&');
  if (!old.includes('http')) return old;
  const { pathname = '', search = '' } = parseUrl(old) ?? {};
  return pathname + search;
}
