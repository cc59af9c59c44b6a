import { type BrandPreset, brandPresets, stockLogoForSport } from '@common/branding';
import { parseColour } from '@common/colours';
import { decodeUriSafely } from '@common/parse-url';
import {
  BASKETBALL,
  CRICKET,
  FOOTBALL,
  HANDBALL,
  HOCKEY,
  MULTI_SPORT,
  NETBALL,
  OTHER_SPORT,
  ROUNDERS,
  RUGBY,
  SCHOOL,
  TENNIS,
  VOLLEYBALL,
} from '@common/sports';

export interface Sport {
  name: string;
  img: string;
  sportCodeId: number;
}

const sport = (name: string, sportCodeId: number): Sport => ({
  name,
  img: `./assets/gfx/sports/${name}.svg`,
  sportCodeId,
});

/** All sports, with the most common ones first. */
export const allSports: readonly Sport[] = [
  sport('football', FOOTBALL),
  sport('rugby', RUGBY),
  sport('cricket', CRICKET),
  sport('hockey', HOCKEY),
  sport('netball', NETBALL),
  sport('basketball', BASKETBALL),
  sport('tennis', TENNIS),
  sport('volleyball', VOLLEYBALL),
  sport('handball', HANDBALL),
  sport('rounders', ROUNDERS),
  sport('multi', MULTI_SPORT),
  sport('other', OTHER_SPORT),
];
export const schoolCode = SCHOOL;

/** The appearance and settings of a new club. */
export interface NewClubLook {
  branding: Omit<BrandPreset, 'bannerImage'>;
  bannerImage: string;
  groupIcon: string;
  timezone: string;
  websiteDomain: string;
  /** JSON, because the request that creates the club needs text. */
  socialHandles: string;
}

/** For countries with several time zones, the one in which most people live. */
const mainTimezones: Record<string, string> = {
  DE: 'Europe/Berlin',
  ES: 'Europe/Madrid',
  NZ: 'Pacific/Auckland',
  PT: 'Europe/Lisbon',
};

/** Some browsers have `timeZones` instead of `getTimeZones()`, and others have neither. */
interface CountryLocale extends Intl.Locale {
  getTimeZones?: () => string[];
  timeZones?: string[];
}

/** The time zone of a new club. The device's own may be wrong, because the founder could be on holiday. */
export function timezoneOfNewClub(countryCode: string): string {
  const code = countryCode.toUpperCase();
  const ofDevice = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const country: CountryLocale = new Intl.Locale(`und-${code}`);
  const ofCountry = country.getTimeZones?.() ?? country.timeZones ?? [];
  if (ofCountry.includes(ofDevice)) return ofDevice;

  const [only] = ofCountry.length === 1 ? ofCountry : [];
  return only ?? mainTimezones[code] ?? ofDevice;
}

/** The standard appearance for this sport. The code 0 stands for any sport. */
export function doMissingSlideStuff(sportCodeId: number): NewClubLook {
  const [{ bannerImage, ...branding }] = brandPresets as [BrandPreset];
  const logo = stockLogoForSport(branding.logo, sportCodeId);
  return {
    branding: { ...branding, logo },
    bannerImage,
    groupIcon: logo,
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    websiteDomain: '',
    socialHandles: JSON.stringify({ twitter: '' }),
  };
}

/** The standard logo that matches a colour best. */
export function standardLogoForColour(colour: string, sportCodeId: number): string {
  const distance = (preset: BrandPreset) => {
    const [one, other] = [parseColour(colour), parseColour(preset.bgColor)];
    return one && other ? Math.hypot(...one.slice(0, 3).map((part, at) => part - (other[at] ?? 0))) : 0;
  };
  const [nearest] = [...brandPresets].sort((a, b) => distance(a) - distance(b)) as [BrandPreset];
  return stockLogoForSport(nearest.logo, sportCodeId);
}

/** Creates a short code from a club's name, such as "stbrannocsschool" for "St Brannoc’s School". */
export function buildShortCode(title: string): string {
  return decodeUriSafely(title)
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
    .slice(0, 20);
}

export interface Palette {
  primary: string;
  primaryContrast: string;
  secondary: string;
}

/** The app's own colours. Clubs use them until they choose others. */
export const appPalette: Palette = { primary: '#14503f', primaryContrast: '#ffffff', secondary: '#ffc94d' };

/** Colours from which a new club can choose. */
export const palettes: readonly Palette[] = [
  { primary: '#7b1e3e', primaryContrast: '#ffffff', secondary: '#8fcbec' },
  appPalette,
  { primary: '#0b234e', primaryContrast: '#ffffff', secondary: '#ffce00' },
  { primary: '#b1002e', primaryContrast: '#ffffff', secondary: '#ffffff' },
  { primary: '#2a4fb0', primaryContrast: '#ffffff', secondary: '#ffffff' },
  { primary: '#f26a21', primaryContrast: '#000000', secondary: '#0b0c0f' },
  { primary: '#ffe27a', primaryContrast: '#000000', secondary: '#0a6b70' },
  { primary: '#8fcbec', primaryContrast: '#000000', secondary: '#7b1e3e' },
  { primary: '#23282b', primaryContrast: '#ffffff', secondary: '#e9572b' },
  { primary: '#5b2a86', primaryContrast: '#ffffff', secondary: '#f7f4ea' },
];
