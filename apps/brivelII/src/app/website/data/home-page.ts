import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventVenue } from '@common/wire/events';
import type { SitePage, SitePageData } from '@common/wire/website';
import { updatedLink } from './site-links';

export type HomeSections = NonNullable<NonNullable<SitePageData['fixturesResults']>['sections']>;

/** The webmaster's settings for the home page. */
export interface HomePageData extends SitePageData {
  showSponsors?: boolean;
  showNews?: boolean;
  /** The address of the page to which the link beside the news leads. */
  newsUrl?: string;
  infoText?: string;
  showInfoText?: boolean;
  showContactUs?: boolean;
  showFindUs?: boolean;
  showTwitter?: boolean;
  /** The social network whose posts are shown. An empty text means Twitter. */
  feedChoice?: 'twitter' | 'instagram' | '';
  twitterHandle?: string;
  instagramHandle?: string;
  instaCards?: boolean;
  instaCardsHandle?: string;
  instaCardsCode?: string;
}

/** The settings that a webmaster has saved for a page, or an empty object if the page was never saved. */
export function savedPageData({ sitesPageId, data }: SitePage): HomePageData {
  const isSaved = sitesPageId > 0;
  return isSaved ? data : {};
}

/**
 * Updates the links in the settings of the home page after a page's address has changed. If `to` is missing, the page
 * was deleted. Returns undefined if no link leads to that page.
 */
export function withUpdatedLinks(data: HomePageData, from: string, to?: string): HomePageData | undefined {
  const { newsUrl, fixturesResults, ...otherData } = data;
  const oldNewsUrl = newsUrl ?? '';
  const oldCalendarUrl = fixturesResults?.calendarUrl ?? '';
  const newNewsUrl = updatedLink(oldNewsUrl, from, to);
  const newCalendarUrl = updatedLink(oldCalendarUrl, from, to);
  if (newNewsUrl === oldNewsUrl && newCalendarUrl === oldCalendarUrl) return undefined;

  const updatedData: HomePageData = { ...otherData, newsUrl: newNewsUrl };
  if (fixturesResults) {
    updatedData.fixturesResults = { ...fixturesResults, calendarUrl: newCalendarUrl };
  }
  return updatedData;
}

const isCurrentLabel = (label: ContactLabel) => isLive(label) && isInCurrentSeason(label);

/** The club's sections. Teams without a section count as sections of their own. */
export function currentSections(labels: readonly ContactLabel[]): ContactLabel[] {
  const sections = labels.filter((label) => label.displayAddressBook && isCurrentLabel(label));
  const sectionIds = new Set(sections.map(({ contactLabelId }) => contactLabelId));
  const teamsWithoutSection = labels.filter((label) => {
    const isSection = sectionIds.has(label.contactLabelId);
    const isInSection = sectionIds.has(label.parentSectionContactLabelId);
    return label.displayTeam && isCurrentLabel(label) && !isSection && !isInSection;
  });
  return [...sections, ...teamsWithoutSection];
}

export function currentTeamsOfSection(labels: readonly ContactLabel[], sectionId: number): ContactLabel[] {
  return labels.filter((label) => {
    const isSectionItself = label.contactLabelId === sectionId;
    const isInSection = label.parentSectionContactLabelId === sectionId;
    return label.displayTeam && isCurrentLabel(label) && (isInSection || isSectionItself);
  });
}

/**
 * All sections of the club with their teams. The home page shows the matches of all these teams until the webmaster
 * makes a selection.
 */
export function allHomeSections(labels: readonly ContactLabel[]): HomeSections {
  return currentSections(labels).map((section) => {
    const teams = currentTeamsOfSection(labels, section.contactLabelId);
    return {
      sectionContactLabelId: section.contactLabelId,
      teamContactLabelIds: teams.map((team) => team.contactLabelId),
    };
  });
}

/** Whether the team has a public page on the website. */
export const isPublicTeam = ({ sitesData }: ContactLabel) => !!sitesData?.public;

/** The ids of the venues to show on a page: those that the webmaster has chosen, or else the club's home ground. */
export function shownVenueIds({ locations }: SitePageData, venues: readonly EventVenue[]): number[] {
  if (locations) return locations;

  const homeGround = venues.find(({ homeFixture, deleted = -1 }) => homeFixture === 'Home' && deleted < 1);
  return homeGround ? [homeGround.addressId] : [];
}

export function venueLabel({ venueName, address1, city, postCode }: EventVenue): string {
  const cityAndPostCode = [city, postCode].filter(Boolean).join(' ');
  return [venueName, address1, cityAndPostCode].filter(Boolean).join(', ');
}

/**
 * The settings with which the editor of the home page starts: the saved ones, or defaults if the home page was never
 * edited.
 */
export function initialHomePageData(
  page: SitePage,
): HomePageData & Required<Pick<HomePageData, 'fixturesResults'>> {
  const savedData = savedPageData(page);
  const { fixturesResults, showNews = true } = savedData;
  if (fixturesResults) return { ...savedData, fixturesResults, showNews };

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
    ...savedData,
    showNews,
    fixturesResults: { show: true, calendarUrl: '' },
  };
}
