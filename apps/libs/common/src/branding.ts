import { lightOrDark } from './colours';
import { FOOTBALL, HOCKEY, RUGBY } from './sports';
import type { Branding } from './wire/club';
import type { ClubRecord } from './wire/session';

/** A ready-made set of colours and images for a club. Its `bannerImage` is copied to the club's record. */
export interface BrandPreset {
  activeLinkColor: string;
  bgColor: string;
  highlight: string;
  logo: string;
  bannerImage: string;
  tOffColor: string;
  tabBarLinks: string;
  textColor: string;
}

const white = 'rgb(255, 255, 255)';
const preset = (
  name: string,
  bgColor: string,
  highlight: string,
  activeLinkColor: string,
  tOffColor: string,
): BrandPreset => ({
  activeLinkColor,
  bgColor,
  highlight,
  logo: `/brivel/brandGFX/${name}LogoActual.png`,
  bannerImage: `/brivel/brandGFX/${name}BGActual.png`,
  tOffColor,
  tabBarLinks: white,
  textColor: white,
});

/** New clubs start with the first preset. */
export const brandPresets: readonly BrandPreset[] = [
  preset('grey', '#a6a6a6', '#FF7F4C', 'rgb(236, 236, 235)', 'rgb(158, 157, 155)'),
  preset('lightBlue', '#4491bf', 'rgb(255, 150, 0)', 'rgb(208, 227, 239)', 'rgb(162, 201, 224)'),
  preset('darkBlue', '#0b234e', 'rgb(255, 206, 0)', 'rgb(194, 200, 211)', 'rgb(134, 146, 167)'),
  preset('orange', '#e06005', 'rgb(4, 133, 224)', 'rgb(247, 215, 192)', 'rgb(240, 176, 131)'),
  preset('rouge', '#b1002e', 'rgb(0, 176, 129)', 'rgb(248, 230, 235)', 'rgb(235, 191, 203)'),
  preset('green', '#03646a', 'rgb(231, 76, 60)', 'rgb(192, 216, 218)', 'rgb(130, 178, 181)'),
];

/** Whether a logo or cover comes from a preset, so that the club hasn't chosen it. */
export function isStockImage(address: string | undefined): boolean {
  return !!address?.includes('Actual.png');
}

/** The club's own cover image, or an empty text if it has none or hides it. */
export function visibleCoverImage({
  bannerImage,
  branding,
}: Partial<Pick<ClubRecord, 'bannerImage' | 'branding'>>): string {
  const isShown = branding?.bannerImageVisible !== false && !isStockImage(bannerImage);
  return (isShown && bannerImage) || '';
}

/**
 * Replaces the preset images of a club that has chosen its own colours. Its logo becomes the one in these colours. The cover
 * is removed, because visitors of the club's website would take it for a real photo.
 */
export function withoutStockImages<Club extends Pick<ClubRecord, 'branding' | 'groupIcon' | 'bannerImage'>>(
  club: Club,
): Club {
  const { branding, groupIcon, bannerImage } = club;
  return {
    ...club,
    ...(isStockImage(groupIcon) && isStockImage(branding.logo) && { groupIcon: branding.logo }),
    ...(isStockImage(bannerImage) && { bannerImage: '' }),
  };
}

/** Whether the club's logo is shown in small places, such as a tab. */
export function isLogoShownOnTabs({ logo, showLogo, dontShowLogoOnTabs, logoShape }: Branding): boolean {
  return !!logo && showLogo !== false && !dontShowLogoOnTabs && logoShape !== 'rectangle';
}

/** The version of a preset's logo for the club's sport, such as "greyLogoHockeyActual.png". */
export function stockLogoForSport(logo: string, sportCodeId: number): string {
  const sports: Record<number, string> = { [HOCKEY]: 'Hockey', [FOOTBALL]: 'Football', [RUGBY]: 'Rugby' };
  return logo.replace(/Actual.*$/, `${sports[sportCodeId] ?? 'Other'}Actual.png`);
}

/** The name, logo and colours for a club's emails, with a text colour that is dark enough to read. */
export function emailBranding({
  branding,
  groupIcon = '',
  title,
}: Pick<ClubRecord, 'branding' | 'groupIcon' | 'title'>) {
  const { bgColor = '', textColor = '', highlight = '' } = branding;
  const isLight = (colour: string) => lightOrDark(colour) === 'light';
  return {
    clubImage: groupIcon,
    clubName: title,
    bgColor,
    highlight,
    textColor: isLight(bgColor) ? (isLight(textColor) ? highlight : textColor) : bgColor,
  };
}
