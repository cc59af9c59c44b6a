import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { SitePage, SitePageData } from '@common/wire/website';
import { followed } from './site-links';

export type HomeSections = NonNullable<NonNullable<SitePageData['fixturesResults']>['sections']>;

/** What the webmaster switched on for the first page. */
export interface HomePageData extends SitePageData {
  showSponsors?: boolean;
  showNews?: boolean;
  /** Where the link beside the news leads. */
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

/** What the webmaster arranged on a page. Before it was saved once, nobody decided on anything. */
export const arranged = ({ sitesPageId, data }: SitePage): HomePageData => (sitesPageId > 0 ? data : {});

/** The first page's own links after a page got another address, or with none is gone; nothing when none leads there. */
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

/** Of a young club, whose teams stand in no section yet, each team is one by itself. */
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

/** All of the club's matches: what the page shows until somebody chooses, also those of teams that are new by then. */
export const everySection = (labels: readonly ContactLabel[]): HomeSections =>
  liveSections(labels).map(({ contactLabelId }) => ({
    sectionContactLabelId: contactLabelId,
    teamContactLabelIds: liveTeams(labels, contactLabelId).map((team) => team.contactLabelId),
  }));

/** Whether the website shows a page of the team to everybody. */
export const isPublicTeam = ({ sitesData }: ContactLabel) => !!sitesData?.public;

/** The places that a page names. Until somebody chooses, it is where the club plays at home, also a ground that it gets later. */
export function chosenVenues({ locations }: SitePageData, venues: readonly EventVenue[]): number[] {
  const home = venues.find(({ homeFixture, deleted = -1 }) => homeFixture === 'Home' && deleted < 1);
  return locations ?? (home ? [home.addressId] : []);
}

export const venueLabel = ({ venueName, address1, city, postCode }: EventVenue) =>
  [venueName, address1, [city, postCode].filter(Boolean).join(' ')].filter(Boolean).join(', ');

/** The settings that the editor begins with; those of a page that was arranged before stay as they are. */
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
