import type { Type } from '@angular/core';
import { withoutLeadingSlash } from '../data/site-links';
import type { SitePageComponent, SitePartComponent } from './site-component';

type Load<Piece> = () => Promise<Type<Piece>>;

const written = () => import('./components/diy-content.component').then((m) => m.DIYContentComponent);

const competition = () =>
  import('./components/competition-page.component').then((m) => m.CompetitionPageComponent);

/** The components that render the pages, by the template of the page. */
export const templates: Record<string, Load<SitePageComponent>> = {
  '404': () => import('./components/club-404.component').then((m) => m.Club404Component),
  Information: written,
  News: written,
  'News article': written,
  Calendar: () => import('./components/web-calendar-page.component').then((m) => m.WebCalendarPageComponent),
  Contact: () => import('./components/contact-page.component').then((m) => m.ContactPageComponent),
  'News index': () => import('./components/news-index.component').then((m) => m.NewsIndexComponent),
  Competition: competition,
  NVPlay: competition,
  LiveGames: () => import('./components/live-games.component').then((m) => m.LiveGamesComponent),
  categories: () => import('./components/categories-index.component').then((m) => m.CategoriesIndexComponent),
  home: () => import('./components/home-page.component').then((m) => m.HomePageComponent),
};

/** The components for pages that aren't in the list of pages, by the pattern of their address. */
export const addresses: [address: RegExp, Load<SitePageComponent>][] = [
  [/\/comp(Calendar|News)$/, competition],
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
export const hasNoRecord = (url: string): boolean =>
  addresses.some(([address]) => address.test(withoutLeadingSlash(url)));

const menu = () => import('./components/menu.component').then((m) => m.MenuComponent);
const header = () => import('./components/header.component').then((m) => m.HeaderComponent);
const footer = () => import('./components/footer.component').then((m) => m.FooterComponent);
const sponsors = () => import('./components/all-sponsors.component').then((m) => m.AllSponsorsComponent);
const promoFeed = () => import('./components/promo-feed.component').then((m) => m.PromoFeedComponent);
const latestNews = () => import('./components/latest-news.component').then((m) => m.LatestNewsComponent);
const contactForm = () => import('./components/contact-form.component').then((m) => m.ContactFormComponent);

const homeEvents = () => import('./components/home-events.component').then((m) => m.HomeEventsComponent);
const compFixtures = () =>
  import('./components/comp-fixtures.component').then((m) => m.CompFixturesComponent);
const teamFixtures = () =>
  import('./components/team-fixtures.component').then((m) => m.TeamFixturesComponent);

/** The components that render shared parts, by name or pattern. */
export const parts: [name: string | RegExp, Load<SitePartComponent>][] = [
  ['menu', menu],
  ['header', header],
  ['home-header', header],
  ['footer', footer],
  ['sponsors', sponsors],
  ['headlineSponsors', sponsors],
  ['promoFeed', promoFeed],
  ['latestNews', latestNews],
  ['latestHomeNews', latestNews],
  ['contact-form-pop', contactForm],
  ['homeUpcoming', homeEvents],
  ['homeResults', homeEvents],
  [/^team\/fixtures\/\d+$/, teamFixtures],
  [/^comp\/fixtures\/[\w-]+$/, compFixtures],
];
