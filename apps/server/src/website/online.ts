import { isForGroupsOnly, isPublicEvent } from '@common/events';
import { isLive } from '@common/members';
import { featureStateOf } from '@common/site-features';
import type { TeamSiteData } from '@common/wire/contacts';
import type { SitePage } from '@common/wire/website';
import { labelsOf } from '../contacts/records';
import { calendarOf, type KeptEvent, sharedOf } from '../events/state';
import type { World } from '../world';
import { type Site, siteFor } from './demo';
import { publishedSite } from './published';

const eventPage = /^events\/event\/(\d+)$/;

export const eventAt = (world: World, club: string, url: string): KeptEvent | undefined =>
  calendarOf(world, club).events.get(Number(eventPage.exec(url)?.[1]));

/** Whether visitors may see an event, by the address of its page; nothing for other pages. */
export function showsEvent(world: World, club: string, url: string): boolean | undefined {
  if (!eventPage.test(url)) return undefined;

  const event = eventAt(world, club, url);
  if (!event || !isPublicEvent(event)) return false;
  if (sharedOf(world).has(event.eventFixtureId) || isFeatured(world, club, url)) return true;

  const { publishedEvents } = world.clubs.get(club)?.sitesData?.sitesContent ?? {};
  return !!publishedEvents && !isForGroupsOnly(event, labelsOf(world, club));
}

/** The first page leads there, maybe as it was drawn last. */
function isFeatured(world: World, club: string, url: string): boolean {
  const features = [...(siteFor(world, club)?.features.values() ?? [])];
  const isShown = features.some(
    (one) => one.pageUrl.replace(/^\//, '') === url && ['live', 'default'].includes(featureStateOf(one)),
  );
  return isShown || publishedSite(world, club).features(url);
}

export const recordsAt = (site: Site, url: string): SitePage[] =>
  [...site.pages.values()].filter((page) => page.url === url);

/** Whether visitors find more of the club than what was shared with them, such as a match. */
export const hasWebsite = (world: World, club: string, site: Site): boolean =>
  publishedSite(world, club).hasPage('/') ||
  recordsAt(site, '/').some((page) => !!page.lastPublishedTimestamp && isOnline(page));

/** Somebody deleted the page or what it is about, or took it back. */
export function isGone(world: World, club: string, site: Site, url: string): boolean {
  // Visitors would still get its text, also at an address that it had before, or where a new page isn't published yet.
  const shown = site.pages.get(publishedSite(world, club).recordOf(url) ?? 0);
  if (shown && !isOnline(shown)) return true;
  const own = recordsAt(site, url);
  if (own.length) return !own.some(isOnline);
  return teamSiteAt(world, club, url) === false || showsEvent(world, club, url) === false;
}

/** What a team shows of itself, for the address of one of its pages; false when it has no such page. */
export function teamSiteAt(world: World, club: string, url: string): TeamSiteData | false | undefined {
  const [, id, part] = /^teams\/team\/(\d+)(?:\/(calendar|news|squad))?$/.exec(url) ?? [];
  if (!id) return undefined;

  const team = labelsOf(world, club).find(({ contactLabelId }) => contactLabelId === Number(id));
  const { sitesData } = team && isLive(team) ? team : {};
  if (!sitesData?.public) return false;

  const { hasCalendar, hasNews, hasSquad } = sitesData;
  const parts: Record<string, boolean | undefined> = {
    calendar: hasCalendar,
    news: hasNews,
    squad: hasSquad,
  };
  return (!part || !!parts[part]) && sitesData;
}

export const isOnline = ({ deleted = -1, data }: SitePage) =>
  deleted < 1 && !data.isDraft && data.visible !== 'teamOnly';
