import { decodeUriSafely, parseUrl } from '@common/parse-url';
import { drawCrest } from '../demo/crests';
import { drawPortrait } from '../demo/portraits';
import { drawScene, type SceneKind, sceneKinds } from '../demo/scenes';
import { FileResponse, refuseUnless } from '../handlers';
import { stockImage } from '../sign-up/stock-images';
import { newsPicture } from '../website/pictures';
import type { World } from '../world';
import { mediaOf } from './media';
import { demoFilm } from './reels';
import { storageOf } from './storage';

/** Returns the picture at an address of this server. It never loads anything from elsewhere. */
export async function pictureAt(world: World, address: string): Promise<FileResponse> {
  const read = parseUrl(address, 'http://local');
  refuseUnless(read, 'This isn’t a valid address');
  const path = decodeUriSafely(read.pathname);
  const [, file] = /^\/storage\/(.*)$/.exec(path) ?? [];
  const [, stock] = /^\/brivel\/brandGFX\/(.*)$/.exec(path) ?? [];
  const film = /^\/media\/films\/(\w+)\.mp4$/.exec(path)?.[1];
  if (film) return demoFilm(film);
  if (path === '/bweb/21/img/blank.png') return new FileResponse('image/svg+xml', BLANK_PICTURE);
  return file
    ? readStoredFile(world, file)
    : stock
      ? stockImage(stock)
      : drawPicture(world, path.replace('/media/', ''));
}

const BLANK_PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>';

export function readStoredFile(world: World, path: string, size?: number): Promise<FileResponse> {
  // Create the demo’s files first.
  mediaOf(world);
  return storageOf(world).read(path, size);
}

/**
 * Draws a picture for a path such as "portraits/1001.svg", "crests/saltmarsh.svg", "scenes/match-3-saltmarsh.svg" or
 * "news/sponsor-bakery.svg".
 */
export function drawPicture(world: World, path: string): FileResponse {
  const [folder, name = ''] = path.replace('.svg', '').split('/');
  const account = folder === 'portraits' && world.accounts.get(Number(name));
  const drawing = account
    ? drawPortrait(account)
    : folder === 'scenes'
      ? drawClubScene(world, name)
      : folder === 'news'
        ? newsPicture(world, name)
        : folder === 'crests' && drawCrest(name);
  refuseUnless(drawing, 'We can’t find this picture');
  return new FileResponse('image/svg+xml', drawing);
}

function drawClubScene(world: World, name: string): string | undefined {
  const [kind, number, club = ''] = name.split('-');
  const branding = world.clubs.get(club)?.branding;
  if (!branding || !sceneKinds.includes(kind as SceneKind)) return undefined;
  return drawScene(kind as SceneKind, Number(number) || 0, [
    branding.bgColor ?? '#7b1e3e',
    branding.highlight ?? '#ffffff',
  ]);
}
