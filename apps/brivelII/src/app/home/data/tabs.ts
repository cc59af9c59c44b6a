import type { Routes } from '@angular/router';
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
  clubLogo?: boolean;
}

const home: Tab = { name: 'dashboard', label: 'tabs.home', icon: 'home' };
const contacts: Tab = { name: 'contacts', label: 'tabs.contacts', icon: 'people' };
const chats: Tab = { name: 'chats', label: 'tabs.chats', icon: 'chatbubbles' };
const calendar: Tab = { name: 'events', label: 'tabs.calendar', icon: 'calendar' };

/** The tabs at the top of a wide screen. */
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
 * The tabs at the bottom of a phone's screen. If the club has only one team, this team replaces the club. With
 * `slides`, the notifications are part of the home page.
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

/** Whether an area provides a page for this address under /app, such as "events" or "club/documents". */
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

/**
 * Returns the tab to which an address belongs. On phones, some pages open on top of the current tab. Then it returns
 * undefined.
 */
export function tabOf(address: string, isMobile: boolean): string | undefined {
  const name = /^\/app\/([^/?#]+)/.exec(address)?.[1] ?? '';
  return everywhere.includes(name) || (!isMobile && onlyWide.includes(name)) ? name : undefined;
}
