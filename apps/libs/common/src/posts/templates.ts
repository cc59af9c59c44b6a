/**
 * Posters that clubs share, drawn as SVG. Their content is a modifications map. Its keys consist of a layer and a property,
 * such as "clubName.text". This works in browsers and in Node.js, because the widths of all letters are known in advance.
 */

import { Environment } from '../environment';
import type { VimblyPostType } from '../wire/vimbly';
import { drawBanner } from './banner';
import { chooseInks } from './basics';
import { cuts, footPicture, plate, sponsors } from './shapes';
import { type DrawPoster, type Modifications, pictures, Poster, type PosterKind, type Scene } from './sheet';
import { chantTheme } from './theme-chant';
import { shirtTheme } from './theme-shirt';
import { stickerTheme } from './theme-stickers';

export type { PosterKind as Kind, Modifications } from './sheet';

export type Format = 'Post' | 'Reel';
export type Theme = 'shirt' | 'chant' | 'stickers';

export interface Template {
  /** Has the same format as the render service's ids. */
  id: string;
  kind: PosterKind;
  format: Format;
  theme: Theme;
  /** The size of the finished picture. The drawing itself is always 1080 wide. */
  width: number;
  height: number;
  /** The second at which all elements are in place, for still pictures. */
  stillTime: number;
  /** The layers that this design uses. */
  layers: readonly string[];
}

const themes: Record<Theme, Record<PosterKind, DrawPoster>> = {
  shirt: shirtTheme,
  chant: chantTheme,
  stickers: stickerTheme,
};

const sizes = { Post: { width: 1080, height: 1080 }, Reel: { width: 720, height: 1280 } };

/** The banner in emails about the lottery. It has no themes. */
export const lotteryBanner = {
  id: 'b0571e00-0000-4000-8000-000000000001',
  width: 1080,
  height: 360,
};

const everywhere = [
  'clubCrest.source',
  'primary.fill_color',
  'secondary.fill_color',
  'primaryContrast.fill_color',
  'secondaryContrast.fill_color',
  'Background.fill_color',
  'Stripes.visible',
  'headline.y',
  'headline.y_scale',
  'headline.x_alignment',
  'Sponsors.visible',
  'Sponsors.placement',
  ...[1, 2, 3, 4, 5].flatMap((place) => [`Sponsor${place}.source`, `Sponsor${place}.text`]),
];

const photos = pictures.map((layer) => `${layer}.source`);

const match = [
  'teamName.text',
  'opponent.text',
  'date.text',
  'matchTime.text',
  'location.text',
  'opponentCrest.source',
];

const people = ['Players.elements', 'SubsStaff.elements'];

const events = ['headline.text', 'clubName.text', 'date.text', 'Events.elements', 'Events.showDay'];

/** Layers that a theme ignores in a certain kind of poster. */
const without: Partial<Record<Theme, Partial<Record<PosterKind, string>>>> = {
  chant: { result: 'headline.x_alignment', profile: 'Stripes.visible' },
};

/** The layers that each kind of poster uses in addition to those in `everywhere`. The template ids depend on this order. */
const kinds: Record<PosterKind, readonly string[]> = {
  teamsheet: ['headline.text', ...match.slice(0, 5), ...people, 'staffHeading.text', ...photos],
  result: [
    ...match,
    'teamName.wrap',
    'headline.text',
    'competition.text',
    'homeFixture.text',
    'homeScore.text',
    'awayScore.text',
    'scorers.text',
    ...photos,
  ],
  upcoming: [...match, 'competition.text', ...photos],
  fixtures: [...events, ...photos],
  results: [...events, ...photos],
  profile: [
    'headline.text',
    'firstName.text',
    'lastName.text',
    'shirtNumber.text',
    'tagLine.text',
    ...photos,
  ],
  photo: [
    'title.text',
    'caption.text',
    'about.text',
    'website.text',
    'Photos.elements',
    'Captions.elements',
    ...photos,
  ],
  squad: ['headline.text', 'teamName.text', ...people, 'Players.duration', ...photos],
};

export const templates: readonly Template[] = (Object.keys(kinds) as PosterKind[]).flatMap((kind, row) =>
  (['Post', 'Reel'] as const).flatMap((format, column) =>
    (Object.keys(themes) as Theme[]).map((theme, index) => ({
      id: `b0571e00-0000-4000-8000-0000000${row + 1}0${column + 1}0${index + 1}`,
      kind,
      format,
      theme,
      ...sizes[format],
      still: kind === 'squad' ? 2.5 : 7.5,
      layers: [...everywhere, ...kinds[kind]].filter((layer) => layer !== without[theme]?.[kind]),
    })),
  ),
);

/** The kind of poster for each type of post. */
const drawnAs: Partial<Record<VimblyPostType, PosterKind>> = {
  teamsheet: 'teamsheet',
  result: 'result',
  profile: 'profile',
  fixtures: 'fixtures',
  results: 'results',
  squad: 'squad',
  polaroidReel: 'photo',
  drillReel: 'photo',
};

export const postTypeOf = ({ kind }: Template): VimblyPostType | undefined =>
  (Object.keys(drawnAs) as VimblyPostType[]).find((type) => drawnAs[type] === kind);

/** The id of a post's template at the render service, or an empty text if there is none. */
export function templateId(type: VimblyPostType, format: Format, theme: Theme = 'shirt'): string {
  const { id = '' } =
    templates.find((one) => one.kind === drawnAs[type] && one.format === format && one.theme === theme) ?? {};
  return atService(id);
}

const atService = (id: string) => Environment.renderService.templates[id] ?? id;

/** Whether a design uses a setting. `templateId` is the id that the post contains. */
export function usesSetting(templateId: string, layer: string): boolean {
  const template = templates.find(({ id }) => atService(id) === templateId);
  return !template || template.layers.includes(layer);
}

/** The duration of a poster without scenes, in seconds. */
const length = 10;

/** The scenes of a poster's video, in order. */
function scenes(kind: PosterKind, sheet: Poster): Scene[] {
  if (kind === 'squad') {
    // The video shows the whole squad first, and then each player alone.
    const each = sheet.number('Players.duration', 2.5);
    const alone = sheet.people().map(({ name, number, note, medium }): Scene => {
      const words = { 'lastName.text': name, 'shirtNumber.text': number, 'tagLine.text': note };
      const media = { ...medium, 'Media.visible': 'true', 'BackgroundImage.visible': 'false' };
      return { kind: 'profile', length: each, changes: { 'firstName.text': '', ...words, ...media } };
    });
    return [{ kind, length: 4 }, ...alone];
  }
  if (kind !== 'photo') return [{ kind, length }];

  const title = sheet.text('title');
  const photos = sheet.photos();
  const told = photos.map(({ name: about, length: each, caption, medium }): Scene => {
    const words = { 'title.text': '', 'caption.text': caption };
    return { kind, about, length: each, changes: { ...words, ...medium, 'Media.visible': 'true' } };
  });
  const captions = sheet.captions().map(({ name: about, length: each, text, rows }): Scene => {
    const words = { 'title.text': '', 'caption.text': text, 'caption.rows': rows };
    return { kind, about, length: each, changes: words, goesOn: true };
  });
  const all = [...told, ...captions];
  if (!all.length) return [{ kind, length }];

  const about = { 'caption.text': sheet.text('about') || sheet.text('website') };
  const first: Scene = { kind, about: 'title', length: 2.5, changes: { ...photos[0]?.medium, ...about } };
  return title ? [first, ...all] : all;
}

/** The second at which the video shows an element completely, or undefined if the element has no scene. */
export function sceneTime(
  templateId: string,
  modifications: Modifications,
  about: string,
): number | undefined {
  const template = templates.find(({ id }) => atService(id) === templateId);
  const sheet = new Poster(sizes.Post.height, modifications, 0, length);
  const all = template ? scenes(template.kind, sheet) : [];
  const place = all.findIndex((scene) => scene.about === about);
  const before = all.slice(0, Math.max(place, 0)).reduce((sum, scene) => sum + scene.length, 0);
  return place < 0 ? undefined : before + Math.min(1, (all[place]?.length ?? 0) / 2);
}

/** The duration of a template's video in seconds. */
export function templateDuration({ kind }: Template, modifications: Modifications): number {
  const sheet = new Poster(sizes.Post.height, modifications, 0, length);
  return scenes(kind, sheet).reduce((sum, scene) => sum + scene.length, 0);
}

/** The videos whose sound is played, and the second at which each of them begins. */
export function templateSounds({ kind, height, width }: Template, modifications: Modifications) {
  const tall = (1080 * height) / width;
  let [at, filmed] = [0, 0];
  return scenes(kind, new Poster(tall, modifications, 0, length)).flatMap((scene) => {
    filmed = scene.goesOn ? filmed : 0;
    const sheet = new Poster(tall, { ...modifications, ...scene.changes }, 0, scene.length, filmed);
    const sound = sheet.sound();
    const heard = sound ? [{ ...sound, at }] : [];
    at += scene.length;
    filmed += scene.length;
    return heard;
  });
}

/** Whether a change to a post would be visible in its picture. */
export function isChangeVisible(
  templateId: string,
  modifications: Modifications,
  change: Modifications,
): boolean {
  const template = templates.find(({ id }) => atService(id) === templateId);
  const drawn = (told: Modifications) => template && drawTemplate(template, told).replaceAll('\u00a0', ' ');
  return !template || drawn(modifications) !== drawn({ ...modifications, ...change });
}

const onTheLeft = new Map<string, boolean>();

/**
 * Whether the headline of a design is on the left if nobody has chosen a side. The answer is the same for all posts, so it
 * is only worked out once.
 */
export function isHeadlineLeftByDefault(templateId: string, isMoved: boolean): boolean {
  const key = `${templateId} ${isMoved}`;
  const words = { 'headline.text': 'A', 'teamName.text': 'A', ...(isMoved && { 'headline.y': '1%' }) };
  const isLeft = onTheLeft.get(key) ?? !isChangeVisible(templateId, words, { 'headline.x_alignment': '0%' });
  onTheLeft.set(key, isLeft);
  return isLeft;
}

/**
 * The size of a player's picture in a design. This draws the design and measures the result, because each design is
 * different.
 */
export function playerPictureSize(templateId: string): { width: number; height: number } | undefined {
  const template = templates.find(({ id }) => atService(id) === templateId);
  if (!template) return undefined;

  const source = 'frame';
  const elements = [{ name: 'PlayerPhoto0', source }];
  const drawn = drawTemplate(
    template,
    { 'Media.source': source, 'Players.elements': [{ elements }] },
    template.kind === 'squad' ? 5 : template.stillTime,
  );
  const [, width, height] = /href="frame[^>]* width="([\d.]+)" height="([\d.]+)"/.exec(drawn) ?? [];
  return width && height ? { width: Number(width), height: Number(height) } : undefined;
}

/** Draws the banner that invites members to the club's lottery. */
export function drawLotteryBanner(modifications: Modifications): string {
  const { width, height } = lotteryBanner;
  chooseInks([]);
  const head = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}"`;
  return `${head}>${drawBanner(modifications, width, height)}</svg>`;
}

/** Draws a template as it looks after `time` seconds. */
export function drawTemplate(
  template: Template,
  modifications: Modifications,
  time = template.stillTime,
): string {
  const { kind, theme, width, height } = template;
  const tall = (1080 * height) / width;
  const all = scenes(kind, new Poster(tall, modifications, 0, length));
  let [start, filmed] = [0, 0];
  let scene = all[0] as Scene;
  for (const next of all) {
    if (next !== scene && start + scene.length > time) break;
    if (next !== scene) {
      start += scene.length;
      filmed = next.goesOn ? filmed + scene.length : 0;
      scene = next;
    }
  }
  const sheet = new Poster(
    tall,
    { ...modifications, ...scene.changes },
    // After its end, a scene still shows all of its elements.
    time - start > scene.length ? scene.length - 0.5 : time - start,
    scene.length,
    filmed,
  );
  chooseInks(sheet.inks());
  const strip = sponsors(sheet);
  const print = ['teamsheet', 'fixtures', 'results'].includes(kind) ? footPicture(sheet) : '';
  const drawn = themes[theme][scene.kind](sheet);
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1080 ${tall}" width="${width}" height="${height}"`,
    ` font-family="'Mona Sans', 'Arial Narrow', sans-serif">${cuts}${drawn}${print}${strip}${plate(sheet)}</svg>`,
  ].join('');
}
