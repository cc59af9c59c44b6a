import { mediaAddress, outsideAddress } from '@app/platform/data/addresses';
import { escapeMarkup } from '@app/platform/data/markup';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { Sponsor } from '@common/wire/website';

/** What the club puts below its mails, as markup; empty when that is nothing. */
export function mailFoot(sponsors: readonly Sponsor[], lottery?: LotteryPartnerData): string {
  const { emailFooterLive, footerImageUrl, microSiteUrl } = lottery ?? {};
  const banner =
    emailFooterLive && footerImageUrl ? linked(picture(footerImageUrl, '', 540), microSiteUrl) : '';
  const logos = sponsors
    .filter(({ includeInEmail }) => includeInEmail)
    .map(({ sponsorImage, sponsorName, externalDestination, targetPage }) =>
      linked(
        sponsorImage ? picture(sponsorImage, sponsorName, 120) : escapeMarkup(sponsorName),
        externalDestination ? targetPage : undefined,
      ),
    );
  return [banner, logos.join(' ')].flatMap((line) => (line ? `<p>${line}</p>` : [])).join('');
}

const picture = (address: string, name: string, width: number) =>
  `<img alt="${escapeMarkup(name)}" width="${width}" src="${escapeMarkup(mediaAddress(address))}">`;

function linked(markup: string, address = ''): string {
  const target = address && outsideAddress(address);
  return target ? `<a href="${escapeMarkup(target)}">${markup}</a>` : markup;
}
