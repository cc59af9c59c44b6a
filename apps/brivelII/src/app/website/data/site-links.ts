import { toExternalUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import { websiteName } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';

/** Whether a text is a complete web address. */
export function isWebAddress(text: string): boolean {
  return /^https?:$/.test(parseUrl(text)?.protocol ?? '');
}

/** The address of a page without its leading "/", to compare it. Links may have one, and records don't. */
export function plainAddress(page: string): string {
  return page.length > 1 ? page.replace(/^\//, '') : page;
}

/** Updates a link after a page has moved. Without `to`, the page was deleted. */
export function followed(link: string, from: string, to = ''): string {
  return plainAddress(link) === plainAddress(from) ? to : link;
}

type LiveClub = Pick<ClubRecord, 'club' | 'sitesData'>;

/** The public address of a page: on the club's own domain if it is live, otherwise on the sites server. */
export function liveAddress({ club, sitesData }: LiveClub, page: string): string {
  const domain = sitesData?.status === 'AWSREADY' ? sitesData.setup?.domain : undefined;
  const site = domain ? `https://www.${domain}` : `${Environment.clubSitesHost}/${club}`;
  return `${site}/${page === '/' ? '' : plainAddress(page)}`;
}

/**
 * The complete address of a sponsor's link, for use outside the website, such as in emails. Undefined if there is no
 * link.
 */
export function sponsorAddress(
  { targetPage, externalDestination }: Pick<Sponsor, 'targetPage' | 'externalDestination'>,
  club: LiveClub,
): string | undefined {
  if (!targetPage) return undefined;
  return toExternalUrl(externalDestination ? targetPage : liveAddress(club, targetPage));
}

/** The address of the club's website for members. */
export function clubWebsite(club: LiveClub & Pick<ClubRecord, 'websiteDomain'>): string | undefined {
  const name = websiteName(club);
  return name ? toExternalUrl(name.replace(/^(?!https?:\/\/)/, 'https://')) : undefined;
}
