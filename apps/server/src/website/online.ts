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

export function findEventByUrl(world: World, club: string, url: string): StoredEvent | undefined {
  const [, eventFixtureId] = eventPagePattern.exec(url) ?? [];
  return calendarOf(world, club).events.get(Number(eventFixtureId));
}

/** Whether visitors may see the event with this address. Returns undefined for other pages. */
export function isEventPageVisible(world: World, club: string, url: string): boolean | undefined {
  const isEventPage = eventPagePattern.test(url);
  if (!isEventPage) return undefined;

  const event = findEventByUrl(world, club, url);
  if (!event || !isPublicEvent(event)) return false;

  const wasShared = sharedEventIdsOf(world).has(event.eventFixtureId);
  if (wasShared || isFeaturedOnHomePage(world, club, url)) return true;

  const { publishedEvents: publishesEvents } = world.clubs.get(club)?.sitesData?.sitesContent ?? {};
  return !!publishesEvents && !isForGroupsOnly(event, labelsOf(world, club));
}

/**
 * Whether this page is or was featured on the home page: in the current list of features, or on the published home
 * page.
 */
function isFeaturedOnHomePage(world: World, club: string, url: string): boolean {
  const features = [...(siteFor(world, club)?.features.values() ?? [])];
  const isFeaturedNow = features.some((feature) => {
    const isForThisPage = feature.pageUrl.replace(/^\//, '') === url;
    const isActive = ['live', 'default'].includes(featureStateOf(feature));
    return isForThisPage && isActive;
  });
  return isFeaturedNow || publishedSite(world, club).isFeaturedOnHomePage(url);
}

export const findPagesByUrl = (site: Site, url: string): SitePage[] =>
  [...site.pages.values()].filter((page) => page.url === url);

/**
 * Whether the club has a published home page. Without one, visitors can only see single pages that were shared, such as
 * a match.
 */
export function hasPublishedHomePage(world: World, club: string, site: Site): boolean {
  if (publishedSite(world, club).hasPage('/')) return true;

  const homePages = findPagesByUrl(site, '/');
  return homePages.some((page) => !!page.lastPublishedTimestamp && isPageOnline(page));
}

/** Whether a page, or the team or event that it is about, was deleted or is no longer public. */
export function isPageUnavailable(world: World, club: string, site: Site, url: string): boolean {
  // A page may have moved to another address after it was published here. Visitors would still see its old version
  // here, so check whether this page is still online.
  const publishedPageId = publishedSite(world, club).publishedPageId(url) ?? 0;
  const publishedPage = site.pages.get(publishedPageId);
  if (publishedPage && !isPageOnline(publishedPage)) return true;

  const pagesAtUrl = findPagesByUrl(site, url);
  if (pagesAtUrl.length) return !pagesAtUrl.some(isPageOnline);

  const isHiddenTeamPage = findTeamSiteData(world, club, url) === false;
  return isHiddenTeamPage || isEventPageVisible(world, club, url) === false;
}

/**
 * The data of the team to which an address belongs. Returns false if the team doesn’t show this page, and undefined for
 * other addresses.
 */
export function findTeamSiteData(world: World, club: string, url: string): TeamSiteData | false | undefined {
  const [, teamId, subPage] = /^teams\/team\/(\d+)(?:\/(calendar|news|squad))?$/.exec(url) ?? [];
  if (!teamId) return undefined;

  const team = labelsOf(world, club).find(({ contactLabelId }) => contactLabelId === Number(teamId));
  const sitesData = team && isLive(team) ? team.sitesData : undefined;
  if (!sitesData?.public) return false;

  const isSubPagePublic: Record<string, boolean | undefined> = {
    calendar: sitesData.hasCalendar,
    news: sitesData.hasNews,
    squad: sitesData.hasSquad,
  };
  const isVisible = !subPage || !!isSubPagePublic[subPage];
  return isVisible ? sitesData : false;
}

export function isPageOnline({ deleted = -1, data }: SitePage): boolean {
  const isDeleted = deleted >= 1;
  return !isDeleted && !data.isDraft && data.visible !== 'teamOnly';
}
