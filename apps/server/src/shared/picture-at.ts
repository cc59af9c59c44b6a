/*
 * Turns an address of this server into a file or a drawing. pictureAt tries the special paths in
 * order, namely films, the blank picture, stored files and stock images, and treats whatever is
 * left as the name of a drawing. Drawings are made anew from the world's accounts and clubs, while
 * stored files come from the storage, which must first contain the demo's media.
 */
import { decodeUriSafely, parseUrl } from '@common/parse-url';
import { drawCrest } from '../demo/crests';
import { drawPortrait } from '../demo/portraits';
import { drawScene, type SceneKind, sceneKinds } from '../demo/scenes';
import { FileResponse, refuseUnless } from '../handlers';
import { drawStockImage } from '../sign-up/stock-images';
import { drawNewsPicture } from '../website/pictures';
import type { World } from '../world';
import { mediaOf } from './media';
import { demoFilm } from './reels';
import { storageOf } from './storage';

/** Returns the picture at an address of this server. It never loads anything from elsewhere. */
export async function pictureAt(world: World, address: string): Promise<FileResponse> {
  // The base lets a bare path be parsed. Only the path is used afterwards, so host and query have
  // no effect.
  const url = parseUrl(address, 'http://local');
  refuseUnless(url, 'This isn’t a valid address');
  const path = decodeUriSafely(url.pathname);
  // Without a match, the empty array leaves the name undefined, so the next path is tried.
  const [, filmName] = /^\/media\/films\/(\w+)\.mp4$/.exec(path) ?? [];
  if (filmName) return demoFilm(filmName);
  if (path === '/bweb/21/img/blank.png') return new FileResponse('image/svg+xml', BLANK_PICTURE);

  const [, storedPath] = /^\/storage\/(.*)$/.exec(path) ?? [];
  if (storedPath) return readStoredFile(world, storedPath);

  const [, stockImageName] = /^\/brivel\/brandGFX\/(.*)$/.exec(path) ?? [];
  if (stockImageName) return drawStockImage(stockImageName);

  // “/media/crests/saltmarsh.svg” becomes “crests/saltmarsh.svg”.
  return drawPicture(world, path.replace('/media/', ''));
}

const BLANK_PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';

export function readStoredFile(world: World, path: string, size?: number): Promise<FileResponse> {
  // This must come before reading, or a demo file could be missing when nothing has used the
  // library yet.
  storeDemoFiles(world);
  return storageOf(world).read(path, size);
}

/** Creates the pictures and videos of the demo. If they exist already, this does nothing. */
function storeDemoFiles(world: World): void {
  // The call matters for its side effect: building the map also creates the demo's items.
  mediaOf(world);
}

/**
 * Draws a picture for a path such as "portraits/1001.svg", "crests/saltmarsh.svg", "scenes/match-3-saltmarsh.svg" or
 * "news/sponsor-bakery.svg".
 */
export function drawPicture(world: World, path: string): FileResponse {
  // “portraits/1001.svg” gives the folder “portraits” and the name “1001”. Further segments are
  // ignored.
  const [folder = '', name = ''] = path.replace('.svg', '').split('/');
  const drawing = drawSvg(world, folder, name);
  refuseUnless(drawing, 'We can’t find this picture');
  return new FileResponse('image/svg+xml', drawing);
}

function drawSvg(world: World, folder: string, name: string): string | undefined {
  if (folder === 'scenes') return drawClubScene(world, name);
  if (folder === 'news') return drawNewsPicture(world, name);
  if (folder === 'crests') return drawCrest(name);
  if (folder !== 'portraits') return undefined;

  // A name that isn't a number becomes NaN, which matches no account, so drawPicture refuses it.
  const account = world.accounts.get(Number(name));
  return account && drawPortrait(account);
}

/** Draws a scene in the colours of a club. The name is for example "match-3-saltmarsh". */
function drawClubScene(world: World, name: string): string | undefined {
  const [kind, number, club = ''] = name.split('-');
  const branding = world.clubs.get(club)?.branding;
  const isSceneKind = sceneKinds.includes(kind as SceneKind);
  if (!branding || !isSceneKind) return undefined;

  // A missing or non-numeric number counts as 0.
  return drawScene(kind as SceneKind, Number(number) || 0, [
    branding.bgColor ?? '#7b1e3e',
    branding.highlight ?? '#ffffff',
  ]);
}
