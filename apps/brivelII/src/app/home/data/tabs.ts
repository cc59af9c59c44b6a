import type { Route, Routes } from '@angular/router';
import { Environment } from '@common/environment';
import type { Rights } from '@common/rights';
import { SCHOOL } from '@common/sports';
import type { ClubRecord } from '@common/wire/session';

/** A tab. `name` is the part of the address after /app, `label` a translation key, and `icon` the name of an icon. */
export interface Tab {
  name: string;
  label: string;
  icon: string;
  /** Shows the club's logo instead of the icon, if the club's settings allow it. */
  canShowClubLogo?: boolean;
}

const home: Tab = { name: 'dashboard', label: 'tabs.home', icon: 'home' };
const contacts: Tab = { name: 'contacts', label: 'tabs.contacts', icon: 'people' };
const chats: Tab = { name: 'chats', label: 'tabs.chats', icon: 'chatbubbles' };
const calendar: Tab = { name: 'events', label: 'tabs.calendar', icon: 'calendar' };

const notifications: Tab = { name: 'notifications', label: 'tabs.notifications', icon: 'notifications' };
const management: Tab = { name: 'manage', label: 'tabs.manage', icon: 'shield', canShowClubLogo: true };
const fundraising: Tab = { name: 'fundraising', label: 'tabs.funds', icon: 'gift' };
const team: Tab = { name: 'team', label: 'tabs.team', icon: 'shirt' };

/** The tabs at the top of a wide screen. */
export function wideTabs(
  rights: Pick<Rights, 'isManager' | 'clubAdmin' | 'isWebmaster'>,
  { sitesData }: Pick<ClubRecord, 'sitesData'>,
): Tab[] {
  const tabs = [home];
  if (rights.isManager) {
    tabs.push(contacts);
  }
  tabs.push(chats, calendar);
  if (rights.clubAdmin) {
    tabs.push(management);
  }
  tabs.push(fundraising);
  if (rights.isWebmaster) {
    tabs.push({ name: 'website', label: 'tabs.website', icon: 'globe' });
  } else if (rights.clubAdmin && !sitesData?.clubEmail) {
    tabs.push({ name: 'club-website', label: 'tabs.website', icon: 'globe' });
  }
  return tabs;
}

/**
 * The tabs at the bottom of a phone's screen. If the club has only one team, this team replaces the club. With
 * `hasSlides`, the notifications are part of the home page.
 */
export function phoneTabs(
  { showClub, isManager }: Pick<Rights, 'isManager'> & { showClub: boolean },
  { sportCodeId }: Pick<ClubRecord, 'sportCodeId'>,
  hasSlides = Environment.slidesOnPhones,
): Tab[] {
  const tabs: Tab[] = hasSlides ? [{ ...home, label: 'tabs.dashboard' }] : [home, notifications];
  if (hasSlides && showClub && isManager) {
    tabs.push(contacts);
  }
  if (showClub) {
    const label = sportCodeId === SCHOOL ? 'tabs.school' : 'tabs.club';
    tabs.push({ name: 'club', label, icon: 'shield', canShowClubLogo: true });
  } else {
    tabs.push(team);
  }
  tabs.push(chats, calendar);
  return tabs;
}

/** Whether an area provides a page for this address under /app, such as "events" or "club/documents". */
export function hasPage(address: string, routes: Routes): boolean {
  const appRoutes = routes.find(({ path }) => path === 'app')?.children ?? [];
  return isPagePath(address.split('/'), appRoutes);
}

/** Whether one of these routes, or of their child routes, opens a page for this path. */
function isPagePath(segments: string[], routes: Routes): boolean {
  return routes.some((route) => {
    const routeSegments = route.path?.split('/').filter(Boolean) ?? [];
    if (!beginsWithRoute(segments, routeSegments)) return false;

    const remainingSegments = segments.slice(routeSegments.length);
    if (!remainingSegments.length) return opensPage(route);
    return !!route.loadChildren || isPagePath(remainingSegments, route.children ?? []);
  });
}

/** Whether a path begins with the segments of a route. A parameter of the route, such as ":id", matches any text. */
function beginsWithRoute(segments: string[], routeSegments: string[]): boolean {
  return routeSegments.every((routeSegment, index) => {
    const segment = segments[index];
    const isParameter = routeSegment.startsWith(':');
    return isParameter ? !!segment : segment === routeSegment;
  });
}

function opensPage(route: Route): boolean {
  const hasOwnPage = !!(route.component ?? route.loadComponent ?? route.loadChildren ?? route.redirectTo);
  const defaultChildren = route.children?.filter(({ path }) => path === '') ?? [];
  return hasOwnPage || isPagePath([], defaultChildren);
}

const tabsOnAllScreens = ['dashboard', 'events', 'chats', 'notifications', 'club', 'team'];
const tabsOnWideScreens = ['contacts', 'manage', 'fundraising', 'website', 'club-website'];
export const allTabNames = [...tabsOnAllScreens, ...tabsOnWideScreens];

/**
 * Returns the tab to which an address belongs. On phones, some pages open on top of the current tab. Then it returns
 * undefined.
 */
export function tabOf(address: string, isMobile: boolean): string | undefined {
  const name = /^\/app\/([^/?#]+)/.exec(address)?.[1] ?? '';
  const isTab = tabsOnAllScreens.includes(name) || (!isMobile && tabsOnWideScreens.includes(name));
  return isTab ? name : undefined;
}
