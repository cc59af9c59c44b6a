import { toExternalUrl } from '@app/platform/data/urls';
import { websiteName } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';

/** The address of the club's website for members. */
export function clubWebsiteUrl(
  club: Pick<ClubRecord, 'club' | 'sitesData' | 'websiteDomain'>,
): string | undefined {
  const address = websiteName(club);
  if (!address) return undefined;

  const hasProtocol = /^https?:\/\//.test(address);
  return toExternalUrl(hasProtocol ? address : `https://${address}`);
}
