/*
 * Decides which component draws a page or a shared part. Pages are found by the name of their
 * template or, if they have no record, by the pattern of their address; parts are found by name or
 * pattern. The tables hold functions that import a component when called, so a component's code
 * loads when it is first needed. Addresses are tested without their leading slash, which the
 * patterns starting with `^` depend on.
 */
import type { Type } from '@angular/core';
import { withoutLeadingSlash } from '../data/site-links';
import type { SitePageComponent, SitePartComponent } from './site-component';

/**
 * A function instead of a promise, because an import would otherwise start as soon as the table is
 * created.
 */
type ComponentLoader<Piece> = () => Promise<Type<Piece>>;

/**
 * Shared by the three templates whose content is written by hand: information, news and single
 * articles.
 */
const loadWrittenPage = () => import('./components/diy-content.component').then((m) => m.DIYContentComponent);

/**
 * Used for two templates and also for addresses that end in "/compCalendar" or "/compNews".
 */
const loadCompetitionPage = () =>
  import('./components/competition-page.component').then((m) => m.CompetitionPageComponent);

/** The components that render the pages, by the template of the page. */
export const pageLoadersByTemplate: Record<string, ComponentLoader<SitePageComponent>> = {
  '404': () => import('./components/club-404.component').then((m) => m.Club404Component),
  Information: loadWrittenPage,
  News: loadWrittenPage,
  'News article': loadWrittenPage,
  // Template names have to match exactly, including case and spaces.
  Calendar: () => import('./components/web-calendar-page.component').then((m) => m.WebCalendarPageComponent),
  Contact: () => import('./components/contact-page.component').then((m) => m.ContactPageComponent),
  'News index': () => import('./components/news-index.component').then((m) => m.NewsIndexComponent),
  Competition: loadCompetitionPage,
  NVPlay: loadCompetitionPage,
  LiveGames: () => import('./components/live-games.component').then((m) => m.LiveGamesComponent),
  categories: () => import('./components/categories-index.component').then((m) => m.CategoriesIndexComponent),
  home: () => import('./components/home-page.component').then((m) => m.HomePageComponent),
};

/** The components for pages that aren't in the list of pages, by the pattern of their address. */
export const pageLoadersByAddress: [address: RegExp, ComponentLoader<SitePageComponent>][] = [
  [/\/comp(Calendar|News)$/, loadCompetitionPage],
  [
    /^events\/event\/\d+$/,
    () => import('./components/event-page.component').then((m) => m.EventPageComponent),
  ],
  [
    /^teams\/team\/\d+$/,
    () => import('./components/web-team-page.component').then((m) => m.WebTeamPageComponent),
  ],
  [
    /^teams\/team\/\d+\/(calendar|news|squad)$/,
    () => import('./components/web-team-sub-page.component').then((m) => m.WebTeamSubPageComponent),
  ],
];

/**
 * Whether this is the address of a page that exists without a record, such as the page of an event or a team. All other
 * pages need a record.
 */
export const isPageWithoutRecord = (url: string): boolean =>
  pageLoadersByAddress.some(([address]) => address.test(withoutLeadingSlash(url)));

const loadMenu = () => import('./components/menu.component').then((m) => m.MenuComponent);
/**
 * Draws both "header" and "home-header". The part's path is passed to the component as an input,
 * which lets it tell the two apart.
 */
const loadHeader = () => import('./components/header.component').then((m) => m.HeaderComponent);
const loadFooter = () => import('./components/footer.component').then((m) => m.FooterComponent);
/**
 * Serves "sponsors" and "headlineSponsors", which are also rendered again together when the
 * sponsors change.
 */
const loadSponsors = () => import('./components/all-sponsors.component').then((m) => m.AllSponsorsComponent);
const loadPromoFeed = () => import('./components/promo-feed.component').then((m) => m.PromoFeedComponent);
/**
 * Serves "latestNews" and "latestHomeNews".
 */
const loadLatestNews = () => import('./components/latest-news.component').then((m) => m.LatestNewsComponent);
const loadContactForm = () =>
  import('./components/contact-form.component').then((m) => m.ContactFormComponent);

/**
 * Serves the upcoming games and the results on the home page.
 */
const loadHomeEvents = () => import('./components/home-events.component').then((m) => m.HomeEventsComponent);
/**
 * The id in the part's name may contain letters, digits, underscores and hyphens, whereas a team's
 * id consists of digits.
 */
const loadCompFixtures = () =>
  import('./components/comp-fixtures.component').then((m) => m.CompFixturesComponent);
/**
 * The path "partials/team/fixtures/12.ejs" is reduced to "team/fixtures/12" before it is compared
 * with the pattern.
 */
const loadTeamFixtures = () =>
  import('./components/team-fixtures.component').then((m) => m.TeamFixturesComponent);

/** The components that render shared parts, by name or pattern. */
export const partLoaders: [name: string | RegExp, ComponentLoader<SitePartComponent>][] = [
  ['menu', loadMenu],
  ['header', loadHeader],
  ['home-header', loadHeader],
  ['footer', loadFooter],
  ['sponsors', loadSponsors],
  ['headlineSponsors', loadSponsors],
  ['promoFeed', loadPromoFeed],
  ['latestNews', loadLatestNews],
  ['latestHomeNews', loadLatestNews],
  ['contact-form-pop', loadContactForm],
  ['homeUpcoming', loadHomeEvents],
  ['homeResults', loadHomeEvents],
  [/^team\/fixtures\/\d+$/, loadTeamFixtures],
  [/^comp\/fixtures\/[\w-]+$/, loadCompFixtures],
];
