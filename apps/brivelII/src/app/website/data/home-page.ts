import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { SitePage, SitePageData } from '@common/wire/website';
import { followed } from './site-links';

export type HomeSections = NonNullable<NonNullable<SitePageData['fixturesResults']>['sections']>;

/** The webmaster's settings for the home page. */
export interface HomePageData extends SitePageData {
  showSponsors?: boolean;
  showNews?: boolean;
  /** The page that the link beside the news leads to. */
  newsUrl?: string;
  infoText?: string;
  showInfoText?: boolean;
  showContactUs?: boolean;
  showFindUs?: boolean;
  showTwitter?: boolean;
  /** Empty means Twitter. */
  feedChoice?: 'twitter' | 'instagram' | '';
  twitterHandle?: string;
  instagramHandle?: string;
  instaCards?: boolean;
  instaCardsHandle?: string;
  instaCardsCode?: string;
}

/** The webmaster's settings for a page. They are ignored if it was never saved, because they are only defaults then. */
export const arranged = ({ sitesPageId, data }: SitePage): HomePageData => (sitesPageId > 0 ? data : {});

/**
 * Updates the home page's own links after a page has moved. Without `to`, the page was deleted. Returns undefined if no
 * link is affected.
 */
export function withFollowed(
  { newsUrl, fixturesResults, ...data }: HomePageData,
  from: string,
  to?: string,
): HomePageData | undefined {
  const [news, calendar] = [newsUrl, fixturesResults?.calendarUrl].map((link) =>
    followed(link ?? '', from, to),
  );
  if (news === (newsUrl ?? '') && calendar === (fixturesResults?.calendarUrl ?? '')) return undefined;
  return {
    ...data,
    newsUrl: news,
    ...(fixturesResults && { fixturesResults: { ...fixturesResults, calendarUrl: calendar } }),
  };
}

const isThere = (label: ContactLabel) => isLive(label) && isInCurrentSeason(label);

/** The club's sections. Teams without a section count as sections of their own. */
export function liveSections(labels: readonly ContactLabel[]): ContactLabel[] {
  const sections = labels.filter((label) => label.displayAddressBook && isThere(label));
  const ids = new Set(sections.map(({ contactLabelId }) => contactLabelId));
  const others = labels.filter(
    (label) =>
      label.displayTeam &&
      isThere(label) &&
      !ids.has(label.parentSectionContactLabelId) &&
      !ids.has(label.contactLabelId),
  );
  return [...sections, ...others];
}

export const liveTeams = (labels: readonly ContactLabel[], sectionId: number) =>
  labels.filter(
    (label) =>
      label.displayTeam &&
      isThere(label) &&
      [label.parentSectionContactLabelId, label.contactLabelId].includes(sectionId),
  );

/** All sections and teams of the club. The home page shows their matches until the webmaster chooses some. */
export const everySection = (labels: readonly ContactLabel[]): HomeSections =>
  liveSections(labels).map(({ contactLabelId }) => ({
    sectionContactLabelId: contactLabelId,
    teamContactLabelIds: liveTeams(labels, contactLabelId).map((team) => team.contactLabelId),
  }));

/** Whether the team has a public page on the website. */
export const isPublicTeam = ({ sitesData }: ContactLabel) => !!sitesData?.public;

/** The venues on a page. Until the webmaster chooses some, this is the club's home ground. */
export function chosenVenues({ locations }: SitePageData, venues: readonly EventVenue[]): number[] {
  const home = venues.find(({ homeFixture, deleted = -1 }) => homeFixture === 'Home' && deleted < 1);
  return locations ?? (home ? [home.addressId] : []);
}

export const venueLabel = ({ venueName, address1, city, postCode }: EventVenue) =>
  [venueName, address1, [city, postCode].filter(Boolean).join(' ')].filter(Boolean).join(', ');

/** The initial settings for the editor. Existing settings of the page are kept. */
export function beginning(page: SitePage): HomePageData & Required<Pick<HomePageData, 'fixturesResults'>> {
  const data = arranged(page);
  const { fixturesResults, showNews = true } = data;
  if (fixturesResults) return { ...data, fixturesResults, showNews };
  return {
    showSponsors: true,
    showInfoText: true,
    showFindUs: true,
    showTwitter: true,
    infoText: '',
    newsUrl: '',
    twitterHandle: '',
    instagramHandle: '',
    feedChoice: '' as const,
    showContactUs: true,
    ...data,
    showNews,
    fixturesResults: { show: true, calendarUrl: '' },
  };
}
