import { readableTextColour, safeColour } from './colours';
import type { ClubRecord } from './wire/session';
import type { SitePage } from './wire/website';

/** Whether visitors may read a page. The report of an event is for its team until somebody says otherwise. */
export const isPublicPage = ({ data, deleted = -1 }: Pick<SitePage, 'data' | 'deleted'>): boolean =>
  deleted < 1 &&
  !data.isDraft &&
  (data.visible ?? (data.eventFixtureId ? 'teamOnly' : 'public')) === 'public';

/** Who reads a club's website. */
export interface SiteReader {
  userAccountId: number;
  /** Whom the club has let in. */
  isMember: boolean;
  canEditWebsite: boolean;
  /** Whether they write about an event, or else belong to its team. */
  partIn: (eventFixtureId: number) => 'writes' | 'belongs' | undefined;
  isOn: (contactLabelId: number) => boolean;
}

/** Whether somebody may read a page, its text and whatever else belongs to it. */
export function canReadPage(
  page: Pick<SitePage, 'data' | 'deleted' | 'authorId' | 'contactLabelIds'>,
  reader: SiteReader,
): boolean {
  if (reader.canEditWebsite || isPublicPage(page)) return true;
  if (!reader.isMember || (page.deleted ?? -1) > 0) return false;

  const { eventFixtureId, isDraft } = page.data;
  const part = eventFixtureId ? reader.partIn(eventFixtureId) : undefined;
  const writes = part === 'writes' || page.authorId === reader.userAccountId;
  const isForAllMembers = !eventFixtureId && !page.contactLabelIds?.length;
  const isForThem = isForAllMembers || part === 'belongs' || !!page.contactLabelIds?.some(reader.isOn);
  return writes || (isForThem && !isDraft);
}

const spanishSpeaking = 'AR BO CL CO CR CU DO EC ES GQ GT HN MX NI PA PE PR PY SV UY VE'.split(' ');

/** A club's website speaks the language of the club's country, whoever writes and publishes it. */
export function languageOf({ countryCode }: Pick<ClubRecord, 'countryCode'>): 'en' | 'es' {
  return spanishSpeaking.includes(countryCode?.toUpperCase()) ? 'es' : 'en';
}

/** What the site's style sheet works everything out from: the club's first colour, and all of them as a rule. */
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

/** What each page of a site shows of its club. */
export function siteLook({
  title,
  groupIcon,
  bannerImage,
  branding,
}: Pick<ClubRecord, 'title' | 'groupIcon' | 'bannerImage' | 'branding'>): string {
  const { bgColor, textColor, highlight, logo } = branding;
  return JSON.stringify([title, groupIcon, bannerImage, bgColor, textColor, highlight, logo]);
}

/** Of a club's website, as people write it: the one made here once that has its own domain, else the one that the club named. */
export function websiteName({
  sitesData,
  websiteDomain,
}: Partial<Pick<ClubRecord, 'sitesData' | 'websiteDomain'>>): string {
  const { status, setup } = sitesData ?? {};
  if (status === 'AWSREADY' && setup?.domain) return `www.${setup.domain}`;
  return websiteDomain && websiteDomain !== 'null' ? websiteDomain : '';
}
