import type { Routes } from '@angular/router';
import { Environment } from '@common/environment';
import type { Rights } from '@common/rights';
import { SCHOOL } from '@common/sports';
import type { ClubRecord } from '@common/wire/session';

/** A way into the app: the segment under /app, the key of its text, and the name of its icon. */
export interface Tab {
  name: string;
  label: string;
  icon: string;
  /** Wears the club's logo in the place of the icon, when the club wants that. */
  clubLogo?: boolean;
}

const home: Tab = { name: 'dashboard', label: 'tabs.home', icon: 'home' };
const contacts: Tab = { name: 'contacts', label: 'tabs.contacts', icon: 'people' };
const chats: Tab = { name: 'chats', label: 'tabs.chats', icon: 'chatbubbles' };
const calendar: Tab = { name: 'events', label: 'tabs.calendar', icon: 'calendar' };

/** The strip on top of a wide window. */
export function wideTabs(
  rights: Pick<Rights, 'isManager' | 'clubAdmin' | 'isWebmaster'>,
  { sitesData }: Pick<ClubRecord, 'sitesData'>,
): Tab[] {
  const website = { label: 'tabs.website', icon: 'globe' };
  return [
    home,
    ...(rights.isManager ? [contacts] : []),
    chats,
    calendar,
    ...(rights.clubAdmin ? [{ name: 'manage', label: 'tabs.manage', icon: 'shield', clubLogo: true }] : []),
    { name: 'fundraising', label: 'tabs.funds', icon: 'gift' },
    ...(rights.isWebmaster
      ? [{ name: 'website', ...website }]
      : rights.clubAdmin && !sitesData?.clubEmail
        ? [{ name: 'club-website', ...website }]
        : []),
  ];
}

/**
 * The foot of a phone. Who is in a club of one team finds that team in the place of the club. With `slides` the
 * notifications are a part of home.
 */
export function phoneTabs(
  { showClub, isManager }: Pick<Rights, 'isManager'> & { showClub: boolean },
  { sportCodeId }: Pick<ClubRecord, 'sportCodeId'>,
  slides = Environment.slidesOnPhones,
): Tab[] {
  const club = { icon: 'shield', clubLogo: true };
  return [
    slides ? { ...home, label: 'tabs.dashboard' } : home,
    ...(!slides ? [{ name: 'notifications', label: 'tabs.notifications', icon: 'notifications' }] : []),
    ...(slides && showClub && isManager ? [contacts] : []),
    showClub
      ? { name: 'club', label: sportCodeId === SCHOOL ? 'tabs.school' : 'tabs.club', ...club }
      : { name: 'team', label: 'tabs.team', icon: 'shirt' },
    chats,
    calendar,
  ];
}

/** Whether an area brings a page for an address under /app, such as "events" or "club/documents". */
export function hasPage(name: string, routes: Routes): boolean {
  return leadsTo(name.split('/'), routes.find(({ path }) => path === 'app')?.children ?? []);
}

function leadsTo(segments: string[], routes: Routes): boolean {
  return routes.some((route) => {
    const own = route.path?.split('/').filter(Boolean) ?? [];
    if (!own.every((part, at) => part === segments[at] || (part.startsWith(':') && segments[at])))
      return false;
    const rest = segments.slice(own.length);
    return rest.length
      ? !!route.loadChildren || leadsTo(rest, route.children ?? [])
      : !!(route.component ?? route.loadComponent ?? route.loadChildren ?? route.redirectTo) ||
          !!route.children?.some((child) => child.path === '' && leadsTo([], [child]));
  });
}

const everywhere = ['dashboard', 'events', 'chats', 'notifications', 'club', 'team'];
const onlyWide = ['contacts', 'manage', 'fundraising', 'website', 'club-website'];
export const everyTab = [...everywhere, ...onlyWide];

/** The tab that an address belongs to. On a phone some pages open over the tab that the person came from: no answer then. */
export function tabOf(address: string, isMobile: boolean): string | undefined {
  const name = /^\/app\/([^/?#]+)/.exec(address)?.[1] ?? '';
  return everywhere.includes(name) || (!isMobile && onlyWide.includes(name)) ? name : undefined;
}
