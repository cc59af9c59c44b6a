import { allSports } from '@app/sign-up/data/new-club';
import { templateId, type Theme } from '@common/posts/templates';
import type { VimblyFormat, VimblyPost, VimblyPostType, VimblySection } from '@common/wire/vimbly';

/** What is chosen on the last step, whatever is made. */
export interface DesignChoice {
  currentTemplateIndex: number;
  playMode: 'play' | 'imagePause';
  palette: 'app' | 'website';
  /** Pixels across. */
  quality: 480 | 1080;
}

export const firstChoice: DesignChoice = {
  currentTemplateIndex: 0,
  playMode: 'play',
  palette: 'app',
  quality: 480,
};

/** The colours of a design, as the club's app or its website has them. */
export interface DesignColours {
  primary: string;
  primaryContrast: string;
  secondary: string;
}

export const themes: readonly Theme[] = ['shirt', 'chant', 'stickers'];

/** Three looks of one kind, by their ids. */
export const themesOf = (type: VimblyPostType, format: 'Post' | 'Reel'): string[] =>
  themes.map((theme) => templateId(type, format, theme)).filter(Boolean);

/** What the templates are told is worked out as for a post; this one is never saved. */
export const unsaved = (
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

/** The dictionary's key for what a club plays. */
export const sportOf = (sportCodeId: number): string =>
  `signUp.sports.${allSports.find((sport) => sport.sportCodeId === sportCodeId)?.name ?? 'other'}`;

/** "13th", where that is the custom. */
export function ordinal(day: number): string {
  const isTeen = day % 100 > 10 && day % 100 < 20;
  return day + ((!isTeen && ['', 'st', 'nd', 'rd'][day % 10]) || 'th');
}
