import { isForGroupsOnly, isPublicEvent } from '@common/events';
import { isLive } from '@common/members';
import { featureStateOf } from '@common/site-features';
import type { TeamSiteData } from '@common/wire/contacts';
import type { SitePage } from '@common/wire/website';
import { labelsOf } from '../contacts/records';
import { calendarOf, sharedEventIdsOf, type StoredEvent } from '../events/state';
import type { World } from '../world';
import { type Site, siteFor } from './demo';
import { publishedSite } from './published';

const eventPagePattern = /^events\/event\/(\d+)$/;

export const findEventByUrl = (world: World, club: string, url: string): StoredEvent | undefined =>
  calendarOf(world, club).events.get(Number(eventPagePattern.exec(url)?.[1]));

/** Whether visitors may see the event with this address. Returns undefined for other pages. */
export function isEventPageVisible(world: World, club: string, url: string): boolean | undefined {
  if (!eventPagePattern.test(url)) return undefined;

  const event = findEventByUrl(world, club, url);
  if (!event || !isPublicEvent(event)) return false;
  if (sharedEventIdsOf(world).has(event.eventFixtureId) || isFeaturedOnHomePage(world, club, url))
    return true;

  const { publishedEvents } = world.clubs.get(club)?.sitesData?.sitesContent ?? {};
  return !!publishedEvents && !isForGroupsOnly(event, labelsOf(world, club));
}

/** Whether the home page links to this page, either now or as it was last published. */
function isFeaturedOnHomePage(world: World, club: string, url: string): boolean {
  const features = [...(siteFor(world, club)?.features.values() ?? [])];
  const isShown = features.some(
    (one) => one.pageUrl.replace(/^\//, '') === url && ['live', 'default'].includes(featureStateOf(one)),
  );
  return isShown || publishedSite(world, club).isFeaturedOnHomePage(url);
}

export const findPagesByUrl = (site: Site, url: string): SitePage[] =>
  [...site.pages.values()].filter((page) => page.url === url);

/**
 * Whether the club has a published home page. Without one, visitors can only see single pages that were shared, such as
 * a match.
 */
export const hasPublishedHomePage = (world: World, club: string, site: Site): boolean =>
  publishedSite(world, club).hasPage('/') ||
  findPagesByUrl(site, '/').some((page) => !!page.lastPublishedTimestamp && isPageOnline(page));

/** Whether a page, or the team or event that it is about, was deleted or is no longer public. */
export function isPageUnavailable(world: World, club: string, site: Site, url: string): boolean {
  // Check the page that was published at this address, which may have moved since. Otherwise, visitors would still see
  // its text.
  const shown = site.pages.get(publishedSite(world, club).publishedPageId(url) ?? 0);
  if (shown && !isPageOnline(shown)) return true;
  const own = findPagesByUrl(site, url);
  if (own.length) return !own.some(isPageOnline);
  return findTeamSiteData(world, club, url) === false || isEventPageVisible(world, club, url) === false;
}

/**
 * The data of the team to which an address belongs. Returns false if the team doesn’t show this page, and undefined for
 * other addresses.
 */
export function findTeamSiteData(world: World, club: string, url: string): TeamSiteData | false | undefined {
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

export const isPageOnline = ({ deleted = -1, data }: SitePage) =>
  deleted < 1 && !data.isDraft && data.visible !== 'teamOnly';
