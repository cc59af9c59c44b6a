import { readableTextColour, safeColour } from './colours';
import type { ClubRecord } from './wire/session';
import type { SitePage } from './wire/website';

/** Whether all visitors may read a page. Reports of events are only for the team, unless somebody has changed that. */
export const isPublicPage = ({ data, deleted = -1 }: Pick<SitePage, 'data' | 'deleted'>): boolean =>
  deleted < 1 &&
  !data.isDraft &&
  (data.visible ?? (data.eventFixtureId ? 'teamOnly' : 'public')) === 'public';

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
  if (!reader.isMember || (page.deleted ?? -1) > 0) return false;

  const { eventFixtureId, isDraft } = page.data;
  const part = eventFixtureId ? reader.eventRole(eventFixtureId) : undefined;
  const writes = part === 'writes' || page.authorId === reader.userAccountId;
  const isForAllMembers = !eventFixtureId && !page.contactLabelIds?.length;
  const isForThem = isForAllMembers || part === 'belongs' || !!page.contactLabelIds?.some(reader.isOnTeam);
  return writes || (isForThem && !isDraft);
}

const spanishSpeaking = 'AR BO CL CO CR CU DO EC ES GQ GT HN MX NI PA PE PR PY SV UY VE'.split(' ');

/** The language of a club's website. It depends on the club's country, not on the person who publishes the website. */
export function websiteLanguage({ countryCode }: Pick<ClubRecord, 'countryCode'>): 'en' | 'es' {
  return spanishSpeaking.includes(countryCode?.toUpperCase()) ? 'es' : 'en';
}

/**
 * The club's first colour, and a CSS rule with all of its colours. The website's style sheet calculates the others from
 * them.
 */
export function siteColours({ branding, sitesData }: Pick<ClubRecord, 'branding' | 'sitesData'>) {
  const own = sitesData?.siteColours;
  const first = safeColour(own?.primary) ?? safeColour(branding.bgColor);
  const second = safeColour(own?.secondary) ?? safeColour(branding.highlight);
  const contrast = safeColour(own ? own.primaryContrast : branding.textColor);
  const onFirst = readableTextColour(contrast, first);
  const values = [
    first && `--club-first: ${first}`,
    second && `--club-second: ${second}`,
    contrast && `--club-contrast: ${contrast}`,
    onFirst && `--on-first: ${onFirst}`,
  ].filter(Boolean);
  return { first, rule: values.length ? `:root { ${values.join('; ')} }` : '' };
}

/** Everything about the club that appears on each page of its website, as a text that can be compared. */
export function websiteLookKey({
  title,
  groupIcon,
  bannerImage,
  branding,
}: Pick<ClubRecord, 'title' | 'groupIcon' | 'bannerImage' | 'branding'>): string {
  const { bgColor, textColor, highlight, logo } = branding;
  return JSON.stringify([title, groupIcon, bannerImage, bgColor, textColor, highlight, logo]);
}

/**
 * The address of a club's website, as people write it. This is the one that was made in the app, if it has its own domain,
 * or else the one that the club has entered.
 */
export function websiteName({
  sitesData,
  websiteDomain,
}: Partial<Pick<ClubRecord, 'sitesData' | 'websiteDomain'>>): string {
  const { status, setup } = sitesData ?? {};
  if (status === 'AWSREADY' && setup?.domain) return `www.${setup.domain}`;
  return websiteDomain && websiteDomain !== 'null' ? websiteDomain : '';
}
