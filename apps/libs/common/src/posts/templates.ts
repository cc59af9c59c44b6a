/**
 * Posters that clubs share, drawn as SVG. Their content is a modifications map. Its keys consist of a layer and a property,
 * such as "clubName.text". This works in browsers and in Node.js, because the widths of all letters are known in advance.
 */

import { Environment } from '../environment';
import type { VimblyPostType } from '../wire/vimbly';
import { drawBanner } from './banner';
import { setTextColours } from './basics';
import { type DrawPoster, type Modifications, pictures, Poster, type PosterKind, type Scene } from './poster';
import { drawMovedHeadline, drawPictureBelowList, drawSponsors, sharedDefinitions } from './shapes';
import { chantTheme } from './theme-chant';
import { shirtTheme } from './theme-shirt';
import { stickerTheme } from './theme-stickers';

export type { PosterKind as Kind, Modifications } from './poster';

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

const commonLayers = [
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
const ignoredLayers: Partial<Record<Theme, Partial<Record<PosterKind, string>>>> = {
  chant: { result: 'headline.x_alignment', profile: 'Stripes.visible' },
};

/** The layers that each kind of poster uses in addition to those in `everywhere`. The template ids depend on this order. */
const layersByKind: Record<PosterKind, readonly string[]> = {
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

export const templates: readonly Template[] = (Object.keys(layersByKind) as PosterKind[]).flatMap(
  (kind, row) =>
    (['Post', 'Reel'] as const).flatMap((format, column) =>
      (Object.keys(themes) as Theme[]).map((theme, index) => ({
        id: `b0571e00-0000-4000-8000-0000000${row + 1}0${column + 1}0${index + 1}`,
        kind,
        format,
        theme,
        ...sizes[format],
        stillTime: kind === 'squad' ? 2.5 : 7.5,
        layers: [...commonLayers, ...layersByKind[kind]].filter(
          (layer) => layer !== ignoredLayers[theme]?.[kind],
        ),
      })),
    ),
);

/** The kind of poster for each type of post. */
const kindByPostType: Partial<Record<VimblyPostType, PosterKind>> = {
  teamsheet: 'teamsheet',
  result: 'result',
  profile: 'profile',
  fixtures: 'fixtures',
  results: 'results',
  squad: 'squad',
  polaroidReel: 'photo',
  drillReel: 'photo',
};

export function postTypeOf(template: Template): VimblyPostType | undefined {
  const postTypes = Object.keys(kindByPostType) as VimblyPostType[];
  return postTypes.find((type) => kindByPostType[type] === template.kind);
}

/** The id of a post's template at the render service, or an empty text if there is none. */
export function templateId(type: VimblyPostType, format: Format, theme: Theme = 'shirt'): string {
  const template = templates.find(
    (one) => one.kind === kindByPostType[type] && one.format === format && one.theme === theme,
  );
  return idAtRenderService(template?.id ?? '');
}

const idAtRenderService = (id: string) => Environment.renderService.templates[id] ?? id;

const findTemplate = (templateId: string): Template | undefined =>
  templates.find(({ id }) => idAtRenderService(id) === templateId);

/** Whether a design uses a setting. `templateId` is the id that the post contains. */
export function usesSetting(templateId: string, layer: string): boolean {
  const template = findTemplate(templateId);
  return !template || template.layers.includes(layer);
}

/** The duration of a poster without scenes, in seconds. */
const DEFAULT_DURATION = 10;

/** The scenes of a poster's video, in order. */
function scenesOf(kind: PosterKind, poster: Poster): Scene[] {
  if (kind === 'squad') return squadScenes(poster);
  if (kind === 'photo') return photoScenes(poster);
  return [{ kind, length: DEFAULT_DURATION }];
}

/** The video shows the whole squad first, and then each player alone. */
function squadScenes(poster: Poster): Scene[] {
  const length = poster.number('Players.duration', 2.5);
  const playerScenes = poster.people().map((person): Scene => {
    const texts = {
      'firstName.text': '',
      'lastName.text': person.name,
      'shirtNumber.text': person.number,
      'tagLine.text': person.note,
    };
    const media = { ...person.mediaLayer, 'Media.visible': 'true', 'BackgroundImage.visible': 'false' };
    return { kind: 'profile', length, changes: { ...texts, ...media } };
  });
  return [{ kind: 'squad', length: 4 }, ...playerScenes];
}

/** The title, then each photo with its caption, then the other captions. */
function photoScenes(poster: Poster): Scene[] {
  const kind = 'photo';
  const photos = poster.photos();
  const photoScenes = photos.map((photo): Scene => {
    const texts = { 'title.text': '', 'caption.text': photo.caption };
    const changes = { ...texts, ...photo.mediaLayer, 'Media.visible': 'true' };
    return { kind, element: photo.name, length: photo.length, changes };
  });
  const captionScenes = poster.captions().map((caption): Scene => {
    const changes = { 'title.text': '', 'caption.text': caption.text, 'caption.rows': caption.rows };
    return { kind, element: caption.name, length: caption.length, changes, continuesVideo: true };
  });
  const scenes = [...photoScenes, ...captionScenes];
  if (!scenes.length) return [{ kind, length: DEFAULT_DURATION }];
  if (!poster.text('title')) return scenes;

  const subtitle = { 'caption.text': poster.text('about') || poster.text('website') };
  const changes = { ...photos[0]?.mediaLayer, ...subtitle };
  return [{ kind, element: 'title', length: 2.5, changes }, ...scenes];
}

const totalLength = (scenes: readonly Scene[]) => scenes.reduce((sum, scene) => sum + scene.length, 0);

/** The second at which the video shows an element completely, or undefined if the element has no scene. */
export function sceneTime(
  templateId: string,
  modifications: Modifications,
  element: string,
): number | undefined {
  const template = findTemplate(templateId);
  if (!template) return undefined;

  const poster = new Poster(sizes.Post.height, modifications, 0, DEFAULT_DURATION);
  const scenes = scenesOf(template.kind, poster);
  const index = scenes.findIndex((scene) => scene.element === element);
  const scene = scenes[index];
  if (!scene) return undefined;

  const startsAt = totalLength(scenes.slice(0, index));
  return startsAt + Math.min(1, scene.length / 2);
}

/** The duration of a template's video in seconds. */
export function templateDuration(template: Template, modifications: Modifications): number {
  const poster = new Poster(sizes.Post.height, modifications, 0, DEFAULT_DURATION);
  return totalLength(scenesOf(template.kind, poster));
}

/** The videos whose sound is played, and the second at which each of them begins. */
export function templateSounds(template: Template, modifications: Modifications) {
  const height = drawingHeight(template);
  const scenes = scenesOf(template.kind, new Poster(height, modifications, 0, DEFAULT_DURATION));
  const sounds: (NonNullable<ReturnType<Poster['audibleVideo']>> & { at: number })[] = [];
  let startsAt = 0;
  let playedBefore = 0;
  for (const scene of scenes) {
    playedBefore = scene.continuesVideo ? playedBefore : 0;
    const changed = { ...modifications, ...scene.changes };
    const video = new Poster(height, changed, 0, scene.length, playedBefore).audibleVideo();
    if (video) {
      sounds.push({ ...video, at: startsAt });
    }
    startsAt += scene.length;
    playedBefore += scene.length;
  }
  return sounds;
}

/** All posters are drawn 1080 wide, whatever the size of the finished picture. */
const drawingHeight = ({ width, height }: Template) => (1080 * height) / width;

/** Whether a change to a post would be visible in its picture. */
export function isChangeVisible(
  templateId: string,
  modifications: Modifications,
  change: Modifications,
): boolean {
  const template = findTemplate(templateId);
  if (!template) return true;

  const draw = (values: Modifications) => drawTemplate(template, values).replaceAll('\u00a0', ' ');
  return draw(modifications) !== draw({ ...modifications, ...change });
}

const leftByDefault = new Map<string, boolean>();

/**
 * Whether the headline of a design is on the left if nobody has chosen a side. The answer is the same for all posts, so it
 * is only worked out once.
 */
export function isHeadlineLeftByDefault(templateId: string, isMoved: boolean): boolean {
  const key = `${templateId} ${isMoved}`;
  const knownAnswer = leftByDefault.get(key);
  if (knownAnswer !== undefined) return knownAnswer;

  const example: Record<string, string> = { 'headline.text': 'A', 'teamName.text': 'A' };
  if (isMoved) {
    example['headline.y'] = '1%';
  }
  const alignLeft = { 'headline.x_alignment': '0%' };
  const isLeft = !isChangeVisible(templateId, example, alignLeft);
  leftByDefault.set(key, isLeft);
  return isLeft;
}

/**
 * The size of a player's picture in a design. This draws the design and measures the result, because each design is
 * different.
 */
export function playerPictureSize(templateId: string): { width: number; height: number } | undefined {
  const template = findTemplate(templateId);
  if (!template) return undefined;

  const source = 'frame';
  const player = { elements: [{ name: 'PlayerPhoto0', source }] };
  const time = template.kind === 'squad' ? 5 : template.stillTime;
  const drawn = drawTemplate(template, { 'Media.source': source, 'Players.elements': [player] }, time);
  const [, width, height] = /href="frame[^>]* width="([\d.]+)" height="([\d.]+)"/.exec(drawn) ?? [];
  return width && height ? { width: Number(width), height: Number(height) } : undefined;
}

/** Draws the banner that invites members to the club's lottery. */
export function drawLotteryBanner(modifications: Modifications): string {
  const { width, height } = lotteryBanner;
  setTextColours([]);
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
  const viewHeight = drawingHeight(template);
  const scenes = scenesOf(kind, new Poster(viewHeight, modifications, 0, DEFAULT_DURATION));
  const { scene, startsAt, playedBefore } = sceneAt(scenes, time);

  const timeInScene = time - startsAt;
  const isOver = timeInScene > scene.length;
  const poster = new Poster(
    viewHeight,
    { ...modifications, ...scene.changes },
    // After its end, a scene still shows all of its elements.
    isOver ? scene.length - 0.5 : timeInScene,
    scene.length,
    playedBefore,
  );

  setTextColours(poster.textColours());
  const sponsors = drawSponsors(poster);
  // The picture leaves less space for the list, so it has to be drawn before the list.
  const picture = ['teamsheet', 'fixtures', 'results'].includes(kind) ? drawPictureBelowList(poster) : '';
  const content = themes[theme][scene.kind](poster);
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1080 ${viewHeight}" width="${width}" height="${height}"`,
    ` font-family="'Mona Sans', 'Arial Narrow', sans-serif">${sharedDefinitions}`,
    `${content}${picture}${sponsors}${drawMovedHeadline(poster)}</svg>`,
  ].join('');
}

/** The scene at a certain second, when it starts, and for how long its video was already playing before. */
function sceneAt(scenes: readonly Scene[], time: number) {
  let scene = scenes[0] as Scene;
  let startsAt = 0;
  let playedBefore = 0;
  for (const nextScene of scenes.slice(1)) {
    if (startsAt + scene.length > time) break;
    startsAt += scene.length;
    playedBefore = nextScene.continuesVideo ? playedBefore + scene.length : 0;
    scene = nextScene;
  }
  return { scene, startsAt, playedBefore };
}
