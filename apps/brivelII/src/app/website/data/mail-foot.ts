import { escapeMarkup } from '@app/platform/data/markup';
import { toExternalUrl, toMediaUrl } from '@app/platform/data/urls';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';
import { sponsorUrl } from './site-links';

const BANNER_WIDTH_PX = 540;
const LOGO_WIDTH_PX = 120;

/**
 * The HTML at the end of the club's emails, with the lottery banner and the sponsors' logos. It is empty if the club
 * has neither.
 */
export function emailFooterHtml(
  sponsors: readonly Sponsor[],
  club: Pick<ClubRecord, 'club' | 'partnerData' | 'sitesData'>,
): string {
  const banner = lotteryBannerHtml(club);
  const logos = sponsors
    .filter(({ includeInEmail }) => includeInEmail)
    .map((sponsor) => sponsorLogoHtml(sponsor, club))
    .join(' ');
  const paragraphs = [banner, logos].filter(Boolean);
  return paragraphs.map((paragraph) => `<p>${paragraph}</p>`).join('');
}

/** The banner of the club's lottery with a link to its website, or an empty text if there is none. */
function lotteryBannerHtml({ partnerData }: Pick<ClubRecord, 'partnerData'>): string {
  const { emailFooterLive, footerImageUrl, microSiteUrl } = partnerData?.brivelLottery ?? {};
  if (!emailFooterLive || !footerImageUrl) return '';

  const image = imageHtml(footerImageUrl, '', BANNER_WIDTH_PX);
  return withLink(image, microSiteUrl);
}

/** The logo of a sponsor, or else the sponsor's name, with a link to the sponsor's website. */
function sponsorLogoHtml(sponsor: Sponsor, club: Pick<ClubRecord, 'club' | 'sitesData'>): string {
  const { sponsorImage, sponsorName } = sponsor;
  const logoOrName = sponsorImage
    ? imageHtml(sponsorImage, sponsorName, LOGO_WIDTH_PX)
    : escapeMarkup(sponsorName);
  return withLink(logoOrName, sponsorUrl(sponsor, club));
}

function imageHtml(address: string, description: string, width: number): string {
  const src = escapeMarkup(toMediaUrl(address));
  return `<img alt="${escapeMarkup(description)}" width="${width}" src="${src}">`;
}

/** Puts HTML into a link to this address. Without a valid address, the HTML stays the same. */
function withLink(html: string, address = ''): string {
  const url = address ? toExternalUrl(address) : '';
  return url ? `<a href="${escapeMarkup(url)}">${html}</a>` : html;
}
