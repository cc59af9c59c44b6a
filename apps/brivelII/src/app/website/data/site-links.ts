import { toExternalUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';

/** Whether a text is a complete web address. */
export function isWebAddress(text: string): boolean {
  const protocol = parseUrl(text)?.protocol;
  return protocol === 'https:' || protocol === 'http:';
}

/**
 * Removes the "/" at the beginning of a page's address, so that addresses can be compared. Links may contain it, and
 * the pages' records don't.
 */
export function withoutLeadingSlash(page: string): string {
  return page.length > 1 ? page.replace(/^\//, '') : page;
}

/**
 * Returns the new address for a link after a page has moved. Links to other pages stay the same. If `to` is missing,
 * the page was deleted, and the link becomes empty.
 */
export function updatedLink(link: string, from: string, to = ''): string {
  const leadsToMovedPage = withoutLeadingSlash(link) === withoutLeadingSlash(from);
  return leadsToMovedPage ? to : link;
}

/** The address at which people register with a club. */
export const registrationPageUrl = ({ club }: Pick<ClubRecord, 'club'>): string =>
  `${Environment.webAppBaseAddress}/club/register/${encodeURIComponent(club)}`;

type ClubWithSite = Pick<ClubRecord, 'club' | 'sitesData'>;

/** The public address of a page: on the club's own domain if it is live, otherwise on the sites server. */
export function publicPageUrl({ club, sitesData }: ClubWithSite, page: string): string {
  const ownDomain = sitesData?.status === 'AWSREADY' ? sitesData.setup?.domain : undefined;
  const siteUrl = ownDomain ? `https://www.${ownDomain}` : `${Environment.clubSitesHost}/${club}`;
  const path = page === '/' ? '' : withoutLeadingSlash(page);
  return `${siteUrl}/${path}`;
}

/**
 * The complete address of a sponsor's link, for use outside the website, such as in emails. Undefined if there is no
 * link.
 */
export function sponsorUrl(
  { targetPage, externalDestination }: Pick<Sponsor, 'targetPage' | 'externalDestination'>,
  club: ClubWithSite,
): string | undefined {
  if (!targetPage) return undefined;
  return toExternalUrl(externalDestination ? targetPage : publicPageUrl(club, targetPage));
}
