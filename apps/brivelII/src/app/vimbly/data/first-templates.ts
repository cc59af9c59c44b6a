import { ordinalSuffix } from '@app/platform/data/ordinal-suffix';
import { allSports } from '@app/sign-up/data/new-club';
import { templateId, type Theme } from '@common/posts/templates';
import type { VimblyFormat, VimblyPost, VimblyPostType, VimblySection } from '@common/wire/vimbly';

/** The user's choices on the last step, which is the same for all types of posts. */
export interface DesignChoice {
  currentTemplateIndex: number;
  playMode: 'play' | 'imagePause';
  palette: 'app' | 'website';
  /** The width in pixels. */
  quality: 480 | 1080;
}

export const defaultDesignChoice: DesignChoice = {
  currentTemplateIndex: 0,
  playMode: 'play',
  palette: 'app',
  quality: 480,
};

/** The colours of a design, taken from the club's app or from its website. */
export interface DesignColours {
  primary: string;
  primaryContrast: string;
  secondary: string;
}

export const themes: readonly Theme[] = ['shirt', 'chant', 'stickers'];

/** The ids of the templates for a type of post. There is one for each theme. */
export const themeTemplateIds = (type: VimblyPostType, format: 'Post' | 'Reel'): string[] =>
  themes.map((theme) => templateId(type, format, theme)).filter(Boolean);

/** A temporary post, which is only needed to calculate modifications and is never saved. */
export const createTemporaryPost = (
  type: VimblyPostType,
  format: VimblyFormat,
  sections: VimblySection[],
): VimblyPost => ({
  vimblyPostId: -1,
  userAccountId: -1,
  dravoVoucherId: -1,
  type,
  format,
  status: 'Draft',
  sections,
  postTemplateId: '',
  reelTemplateId: '',
  showFormatOptions: false,
  playMode: 'play',
  imageTimeoffset: 7.5,
  durationBeforeSponsors: 10,
  durationWithoutSponsors: 10,
  directory: null,
  thumbnailFileName: null,
  generatedClubMediaId: -1,
  socialHandles: {},
  joinGallery: false,
  resourceTags: [],
  modified: -1,
  created: -1,
});

export function sportNameKey(sportCodeId: number): string {
  const sport = allSports.find((knownSport) => knownSport.sportCodeId === sportCodeId);
  return `signUp.sports.${sport?.name ?? 'other'}`;
}

/** For example "13th" or "21st". Only English uses this. */
export function withOrdinalSuffix(day: number): string {
  return `${day}${ordinalSuffix(day)}`;
}
