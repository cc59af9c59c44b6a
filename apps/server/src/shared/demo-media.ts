/*
 * Makes up the pictures and videos of a club’s media library, so that a demo world has something
 * to show. `demoMedia` yields one incomplete record after another and registers the matching files
 * in the storage on the way, as functions that create the content. The random choices come from
 * one `Dice` object that is passed through the helpers, so the order of the calls decides what
 * each item gets.
 */
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { readFileSync } from 'node:fs';
import { drawScene, type SceneKind } from '../demo/scenes';
import { daysFromToday, Dice } from '../demo/tools';
import { FileResponse } from '../handlers';
import type { World } from '../world';
import { posterPath, storageOf } from './storage';

/**
 * `view` is the part of the 1200 × 800 scene that the first picture shows. It fits the shape of
 * the film: 1200 × 675 is 16:9, and 450 × 800 is 9:16 for upright films.
 */
const demoFilms = {
  match: {
    kind: 'match',
    seed: 2,
    width: 640,
    view: '0 62 1200 675',
    caption: 'The build-up to our second goal',
  },
  cup: { kind: 'cup', seed: 2, width: 360, view: '300 0 450 800', caption: 'Champions! 🏆' },
  'walk-on': { kind: 'close', seed: 1, width: 360, view: '300 0 450 800', caption: '' },
} as const;

const captions: Record<SceneKind, string[]> = {
  match: [
    'Pressing high from the first minute',
    'Second half, against the wind',
    'What a crowd for the derby',
  ],
  lineUp: ['Ready for the new season', 'The squad before the cup tie', 'New kit day'],
  training: ['Passing drills under the lights', 'First session after the break', ''],
  close: ['Player of the match', 'Hat-trick!', 'Back after eight months out'],
  cup: ['We did it!', 'Cup winners'],
  ground: ['The pitch has never looked better', 'Frost on the far side'],
};
const kinds = Object.keys(captions) as SceneKind[];

export type FilmName = keyof typeof demoFilms;

/** Stores a demo video in a folder, together with its first picture. Returns the path of the video. */
export function storeFilm(world: World, folder: string, name: FilmName): string {
  const { kind, seed, view } = demoFilms[name];
  const storage = storageOf(world);
  const path = `${folder}/originals/original.mp4`;
  const file = new URL(`../demo/films/${name}.mp4`, import.meta.url);
  // The film is read inside the function, so nothing is loaded from the disk before the storage
  // calls it.
  storage.saveWhenNeeded(path, () => new FileResponse('video/mp4', readFileSync(file)));
  const createPoster = () => {
    const scene = drawScene(kind, seed, ['#7b1e3e', '#8fcbec'], 1);
    // Cuts the scene to the film’s part by replacing its size. The text has to match the output of
    // `drawScene` exactly, because `replace` otherwise returns the whole scene without an error.
    return scene.replace('viewBox="0 0 1200 800" width="1200" height="800"', `viewBox="${view}"`);
  };
  storage.saveWhenNeeded(posterPath(folder), () => new FileResponse('image/svg+xml', createPoster()));
  return path;
}

/** Smaller clubs get no demo pictures. */
const MIN_MEMBERS = 20;

/** Makes up pictures and videos that a club’s members have uploaded in the last year. */
export function* demoMedia(world: World, club: string): Generator<Partial<ClubMedia>> {
  const { dravoVoucherId, branding } = world.clubs.get(club)!;
  const colours: [string, string] = [branding.bgColor ?? '#7b1e3e', branding.highlight ?? '#8fcbec'];
  // The seed depends only on the club’s number, not on the time or on other clubs. An additional
  // draw anywhere in the loop shifts the choices for all later items.
  const dice = new Dice(dravoVoucherId * 977);
  const members = world.members(club).filter(({ waiting }) => !waiting);
  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  // People who are still waiting don’t count. With 19 other members, the generator ends without
  // yielding anything.
  if (members.length < MIN_MEMBERS) return;

  const managers = members.filter(({ roles }) => roles.some(({ isManager }) => isManager));
  // A club without managers still gets pictures, which then come from any of its members.
  const authors = managers.length ? managers : members;
  const count = numberOfItems(world, club);
  for (let index = 0; index < count; index++) {
    const folder = `clubs/${dravoVoucherId}/media/demo-${index}`;
    const { userAccountId } = dice.pick(authors);
    // Spreads the items evenly over 340 days, starting today. With 14 items, the last one has
    // index 13 and is 315 days old (13 × 340 / 14, rounded down).
    const daysAgo = Math.floor((index * 340) / count);
    const created = daysFromToday(-daysAgo, dice.between(9, 21), dice.between(0, 59));
    const details: Partial<ClubMedia> = {
      dravoVoucherId,
      userAccountId,
      created,
      mediaDirectory: folder,
      optimisedDirectory: `${folder}/optimised`,
      thumbsDirectory: `${folder}/thumbnails`,
      thumbnailStatus: 'success',
      resourceTags: demoTags(world, dice, members, teams, created),
    };
    // Every ninth item is a film, starting with the fifth. With 14 items, these are the indexes 4
    // and 13.
    const isFilm = index % 9 === 4;
    const fileDetails = isFilm
      ? demoFilmDetails(world, dice, folder, index)
      : demoPictureDetails(world, dice, folder, index, colours);
    yield { ...details, ...fileDetails };
  }
}

/**
 * The size of the world matters for one club only. The others have 14 items in every world.
 */
function numberOfItems(world: World, club: string): number {
  if (club !== 'saltmarsh') return 14;
  return world.size === 'big' ? 2000 : 46;
}

/** Stores a demo video, and returns the details that only videos have. */
function demoFilmDetails(world: World, dice: Dice, folder: string, index: number): Partial<ClubMedia> {
  const name = dice.pick(Object.keys(demoFilms) as FilmName[]);
  const { width, caption } = demoFilms[name];
  const path = storeFilm(world, folder, name);
  return {
    caption,
    originalFileName: `${name}-${index}.mp4`,
    originalExt: 'mp4',
    originalFileLocation: path,
    originalSize: 140_000,
    totalStorageSize: 190_000,
    originalWidth: width,
    mimeType: 'video/mp4',
    previewFileLocations: [{ ext: 'mp4', path }],
    tags: name === 'walk-on' ? 'WALKON' : 'ACTION',
  };
}

/** Stores a demo picture, and returns the details that only pictures have. */
function demoPictureDetails(
  world: World,
  dice: Dice,
  folder: string,
  index: number,
  colours: [string, string],
): Partial<ClubMedia> {
  const kind = dice.pick(kinds);
  const path = `${folder}/originals/original.jpg`;
  // The index is the seed of the drawing, so two items of the same kind don’t share one.
  const createPicture = () => new FileResponse('image/svg+xml', drawScene(kind, index, colours));
  storageOf(world).saveWhenNeeded(path, createPicture);
  const namePrefix = kind === 'lineUp' ? 'Team photo' : 'IMG';
  // The number in the file name follows the index: item 7 is "IMG 2007.jpg" or "Team photo
  // 2007.jpg". Kinds without an entry in `tags`, such as `cup`, get null.
  return {
    caption: dice.pick(captions[kind]),
    originalFileName: `${namePrefix} ${2000 + index}.jpg`,
    originalExt: 'jpg',
    originalFileLocation: path,
    originalSize: 14_000,
    totalStorageSize: 90_000,
    originalWidth: 1200,
    mimeType: 'image/jpeg',
    tags: { ground: 'BACKGROUND', match: 'ACTION', close: 'ACTION' }[kind as string] ?? null,
  };
}

/** Makes up the tags of a picture: the team and the member whom it shows. Not every picture has them. */
function demoTags(
  world: World,
  dice: Dice,
  members: { userAccountId: number }[],
  teams: { teamId: number; name: string }[],
  tagged: number,
): ResourceTag[] {
  const details = { resourceType: 'CLUB_MEDIA', tagged, taggedById: members[0]?.userAccountId };
  const tags: ResourceTag[] = [];
  // The two tags are drawn independently, so a picture can have both. In a club with teams, about
  // 39% have neither (0.6 × 0.65). Without teams, the first draw is skipped, because there is
  // nothing to pick from.
  if (teams.length && dice.chance(0.4)) {
    const { teamId, name } = dice.pick(teams);
    tags.push({ ...details, targetType: 'CONTACT_LABEL', targetId: teamId, label: name });
  }
  if (dice.chance(0.35)) {
    const { userAccountId } = dice.pick(members);
    const { firstName, lastName } = world.accounts.get(userAccountId)!;
    tags.push({ ...details, targetType: 'USER_ACCOUNT', targetId: userAccountId, firstName, lastName });
  }
  // Takes the ids from the world’s own counter, one for each tag that was really created.
  return tags.map((tag) => ({ ...tag, resourceTagId: world.nextId('resourceTag') }));
}
