import { toExternalUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import { websiteName } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';

/** Whether a text is the whole address of a page on the web. */
export function isWebAddress(text: string): boolean {
  return /^https?:$/.test(parseUrl(text)?.protocol ?? '');
}

/** The address of a page as it is compared: records have it without a leading "/", links may have one. */
export function plainAddress(page: string): string {
  return page.length > 1 ? page.replace(/^\//, '') : page;
}

/** A link of the site after a page got another address; without one the page is gone. */
export function followed(link: string, from: string, to = ''): string {
  return plainAddress(link) === plainAddress(from) ? to : link;
}

type LiveClub = Pick<ClubRecord, 'club' | 'sitesData'>;

/** Where visitors find a page: at the club's own domain once that is live, until then at the sites server. */
export function liveAddress({ club, sitesData }: LiveClub, page: string): string {
  const domain = sitesData?.status === 'AWSREADY' ? sitesData.setup?.domain : undefined;
  const site = domain ? `https://www.${domain}` : `${Environment.clubSitesHost}/${club}`;
  return `${site}/${page === '/' ? '' : plainAddress(page)}`;
}

/** Where a sponsor's logo leads outside the site, such as in a mail; nothing when it leads nowhere. */
export function sponsorAddress(
  { targetPage, externalDestination }: Pick<Sponsor, 'targetPage' | 'externalDestination'>,
  club: LiveClub,
): string | undefined {
  if (!targetPage) return undefined;
  return toExternalUrl(externalDestination ? targetPage : liveAddress(club, targetPage));
}

/** Where members find their club's website. */
export function clubWebsite(club: LiveClub & Pick<ClubRecord, 'websiteDomain'>): string | undefined {
  const name = websiteName(club);
  return name ? toExternalUrl(name.replace(/^(?!https?:\/\/)/, 'https://')) : undefined;
}
