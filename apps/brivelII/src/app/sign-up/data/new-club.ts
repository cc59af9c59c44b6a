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
  TENNIS,
  VOLLEYBALL,
} from '@common/sports';

export interface Sport {
  name: string;
  img: string;
  sportCodeId: number;
}

const createSport = (name: string, sportCodeId: number): Sport => ({
  name,
  img: `./assets/gfx/sports/${name}.svg`,
  sportCodeId,
});

/** All sports, with the most common ones first. */
export const allSports: readonly Sport[] = [
  createSport('football', FOOTBALL),
  createSport('rugby', RUGBY),
  createSport('cricket', CRICKET),
  createSport('hockey', HOCKEY),
  createSport('netball', NETBALL),
  createSport('basketball', BASKETBALL),
  createSport('tennis', TENNIS),
  createSport('volleyball', VOLLEYBALL),
  createSport('handball', HANDBALL),
  createSport('rounders', ROUNDERS),
  createSport('multi', MULTI_SPORT),
  createSport('other', OTHER_SPORT),
];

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
  const deviceTimezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const locale: CountryLocale = new Intl.Locale(`und-${code}`);
  const countryTimezones = locale.getTimeZones?.() ?? locale.timeZones ?? [];
  if (countryTimezones.includes(deviceTimezone)) return deviceTimezone;

  const onlyTimezone = countryTimezones.length === 1 ? countryTimezones[0] : undefined;
  return onlyTimezone ?? mainTimezones[code] ?? deviceTimezone;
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
  const presetsByDistance = [...brandPresets].sort(
    (preset, otherPreset) =>
      colourDistance(colour, preset.bgColor) - colourDistance(colour, otherPreset.bgColor),
  );
  const [closestPreset] = presetsByDistance as [BrandPreset];
  return stockLogoForSport(closestPreset.logo, sportCodeId);
}

/** Returns how much two colours differ, or 0 if one of them isn't a valid colour. */
function colourDistance(colour: string, otherColour: string): number {
  const colourParts = parseColour(colour);
  const otherParts = parseColour(otherColour);
  if (!colourParts || !otherParts) return 0;

  const differences = colourParts.slice(0, 3).map((part, index) => part - (otherParts[index] ?? 0));
  return Math.hypot(...differences);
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
