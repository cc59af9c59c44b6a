import { readableTextColour, safeColour } from './colours';
import type { ClubRecord } from './wire/session';
import type { SitePage } from './wire/website';

/** Whether all visitors may read a page. Reports of events are only for the team, unless somebody has changed that. */
export function isPublicPage(page: Pick<SitePage, 'data' | 'deleted'>): boolean {
  const isDeleted = (page.deleted ?? -1) >= 1;
  if (isDeleted || page.data.isDraft) return false;

  const isReport = !!page.data.eventFixtureId;
  const visibility = page.data.visible ?? (isReport ? 'teamOnly' : 'public');
  return visibility === 'public';
}

/** What the app’s news lists show of a page, or an empty text if it isn’t in them. */
export function newsListContent(page: SitePage): string {
  const { template, title, description, bannerImageUrl, url, data, deleted = -1 } = page;
  const isInNewsLists = template === 'News article' && deleted < 1 && !data.isDraft;
  if (!isInNewsLists) return '';

  const { visible, tags, authorId, createdTimestamp } = data;
  return JSON.stringify([title, description, bannerImageUrl, url, visible, tags, authorId, createdTimestamp]);
}

/** Somebody who reads a club's website. */
export interface SiteReader {
  userAccountId: number;
  /** Whether the club has accepted them as a member. */
  isMember: boolean;
  canEditWebsite: boolean;
  /** Whether they can write the report of an event, or only belong to its team. */
  eventRole: (eventFixtureId: number) => 'writes' | 'belongs' | undefined;
  isOnTeam: (contactLabelId: number) => boolean;
}

/** Whether somebody may read a page and everything that belongs to it. */
export function canReadPage(
  page: Pick<SitePage, 'data' | 'deleted' | 'authorId' | 'contactLabelIds'>,
  reader: SiteReader,
): boolean {
  if (reader.canEditWebsite || isPublicPage(page)) return true;

  const isDeleted = (page.deleted ?? -1) > 0;
  if (!reader.isMember || isDeleted) return false;

  const { eventFixtureId, isDraft } = page.data;
  const eventRole = eventFixtureId ? reader.eventRole(eventFixtureId) : undefined;
  const isAuthor = eventRole === 'writes' || page.authorId === reader.userAccountId;
  if (isAuthor) return true;

  const isForAllMembers = !eventFixtureId && !page.contactLabelIds?.length;
  const isForOwnTeam = eventRole === 'belongs' || !!page.contactLabelIds?.some(reader.isOnTeam);
  return !isDraft && (isForAllMembers || isForOwnTeam);
}

const spanishSpeaking = 'AR BO CL CO CR CU DO EC ES GQ GT HN MX NI PA PE PR PY SV UY VE'.split(' ');

/** The language of a club's website. It depends on the club's country, not on the person who publishes the website. */
export function websiteLanguage(club: Pick<ClubRecord, 'countryCode'>): 'en' | 'es' {
  return spanishSpeaking.includes(club.countryCode?.toUpperCase()) ? 'es' : 'en';
}

/**
 * The club's first colour, and a CSS rule with all of its colours. The website's style sheet calculates the others from
 * them.
 */
export function siteColours(club: Pick<ClubRecord, 'branding' | 'sitesData'>) {
  const { branding } = club;
  const websiteColours = club.sitesData?.siteColours;
  const first = safeColour(websiteColours?.primary) ?? safeColour(branding.bgColor);
  const second = safeColour(websiteColours?.secondary) ?? safeColour(branding.highlight);
  const textColour = safeColour(websiteColours ? websiteColours.primaryContrast : branding.textColor);

  const variables = {
    '--club-first': first,
    '--club-second': second,
    '--club-contrast': textColour,
    '--on-first': readableTextColour(textColour, first),
  };
  const declarations = Object.entries(variables)
    .filter(([, colour]) => colour)
    .map(([name, colour]) => `${name}: ${colour}`);
  return { first, rule: declarations.length ? `:root { ${declarations.join('; ')} }` : '' };
}

/** Everything about the club that appears on each page of its website, as a text that can be compared. */
export function websiteLookKey(
  club: Pick<ClubRecord, 'title' | 'groupIcon' | 'bannerImage' | 'branding'>,
): string {
  const { bgColor, textColor, highlight, logo } = club.branding;
  return JSON.stringify([club.title, club.groupIcon, club.bannerImage, bgColor, textColor, highlight, logo]);
}

/**
 * The address of a club's website, as people write it. If the website that was made in the app has no domain of its
 * own, this is the address that the club has entered.
 */
export function websiteName(club: Partial<Pick<ClubRecord, 'sitesData' | 'websiteDomain'>>): string {
  const { status, setup } = club.sitesData ?? {};
  const hasOwnDomain = status === 'AWSREADY' && !!setup?.domain;
  if (hasOwnDomain) return `www.${setup.domain}`;

  const { websiteDomain } = club;
  return websiteDomain && websiteDomain !== 'null' ? websiteDomain : '';
}

/** Whether the club has activated match reports, which members write. */
export function usesMatchReports({ sitesData }: ClubRecord): boolean {
  const websiteContent = sitesData?.['sitesContent'] as { teamNews?: boolean } | undefined;
  return !!websiteContent?.teamNews;
}

/** The path of an event's report on the club's website. */
export const eventReportPath = (eventFixtureId: number): string => `events/reports/${Number(eventFixtureId)}`;
