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
export function visibleCoverImage(club: Partial<Pick<ClubRecord, 'bannerImage' | 'branding'>>): string {
  const isHidden = club.branding?.bannerImageVisible === false;
  if (isHidden || isStockImage(club.bannerImage)) return '';
  return club.bannerImage ?? '';
}

/**
 * Replaces the preset images of a club that has chosen its own colours. Its logo becomes the one in these colours. The cover
 * is removed, because visitors of the club's website would take it for a real photo.
 */
export function withoutStockImages<Club extends Pick<ClubRecord, 'branding' | 'groupIcon' | 'bannerImage'>>(
  club: Club,
): Club {
  const changes: { groupIcon?: string; bannerImage?: string } = {};
  if (isStockImage(club.groupIcon) && isStockImage(club.branding.logo)) {
    changes.groupIcon = club.branding.logo;
  }
  if (isStockImage(club.bannerImage)) {
    changes.bannerImage = '';
  }
  return { ...club, ...changes };
}

/** Whether the club's logo is shown in small places, such as a tab. */
export function isLogoShownOnTabs(branding: Branding): boolean {
  if (!branding.logo || branding.showLogo === false || branding.dontShowLogoOnTabs) return false;
  return branding.logoShape !== 'rectangle';
}

/** The version of a preset's logo for the club's sport, such as "greyLogoHockeyActual.png". */
export function stockLogoForSport(logo: string, sportCodeId: number): string {
  const sportNames: Record<number, string> = { [HOCKEY]: 'Hockey', [FOOTBALL]: 'Football', [RUGBY]: 'Rugby' };
  const sport = sportNames[sportCodeId] ?? 'Other';
  return logo.replace(/Actual.*$/, `${sport}Actual.png`);
}

/** The name, logo and colours for a club's emails, with a text colour that is dark enough to read. */
export function emailBranding(club: Pick<ClubRecord, 'branding' | 'groupIcon' | 'title'>) {
  const { branding, groupIcon = '', title } = club;
  const { bgColor = '', highlight = '' } = branding;
  return { clubImage: groupIcon, clubName: title, bgColor, highlight, textColor: emailTextColour(branding) };
}

function emailTextColour({ bgColor = '', textColor = '', highlight = '' }: Branding): string {
  if (lightOrDark(bgColor) === 'dark') return bgColor;
  return lightOrDark(textColor) === 'dark' ? textColor : highlight;
}
