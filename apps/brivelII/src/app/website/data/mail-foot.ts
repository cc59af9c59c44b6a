import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl, toMediaUrl } from '@app/platform/data/urls';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';
import { sponsorAddress } from './site-links';

/** The HTML below the club's emails, with the lottery banner and the sponsors. Empty if there are none. */
export function mailFoot(
  sponsors: readonly Sponsor[],
  club: Pick<ClubRecord, 'club' | 'partnerData' | 'sitesData'>,
): string {
  const { emailFooterLive, footerImageUrl, microSiteUrl } = club.partnerData?.brivelLottery ?? {};
  const banner =
    emailFooterLive && footerImageUrl ? linked(picture(footerImageUrl, '', 540), microSiteUrl) : '';
  const logos = sponsors
    .filter(({ includeInEmail }) => includeInEmail)
    .map((sponsor) => {
      const { sponsorImage, sponsorName } = sponsor;
      const logo = sponsorImage ? picture(sponsorImage, sponsorName, 120) : escapeMarkup(sponsorName);
      return linked(logo, sponsorAddress(sponsor, club));
    });
  return [banner, logos.join(' ')].flatMap((line) => (line ? `<p>${line}</p>` : [])).join('');
}

const picture = (address: string, name: string, width: number) =>
  `<img alt="${escapeMarkup(name)}" width="${width}" src="${escapeMarkup(toMediaUrl(address))}">`;

function linked(markup: string, address = ''): string {
  const target = address && toExternalUrl(address);
  return target ? `<a href="${escapeMarkup(target)}">${markup}</a>` : markup;
}
