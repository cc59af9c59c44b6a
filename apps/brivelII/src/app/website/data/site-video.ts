import { parseUrl } from '@common/parse-url';
/** The service and id of a video, taken from a file name such as "vimeo_76979871 (1)". */
export function parseVideoFileName(fileName: string): { id: string; player: 'vimeo' | 'youtube' } {
  const textAfterService = fileName.slice(fileName.indexOf('_') + 1);
  // If a name is already taken, the library adds a number after a space or in brackets.
  const [id = ''] = textAfterService.split(/[ (]/);
  return { id, player: fileName.startsWith('youtube') ? 'youtube' : 'vimeo' };
}

/** A video on YouTube or Vimeo that was added to the library. */
export interface LinkedVideo {
  type: 'youtube' | 'vimeo';
  videoId: string;
  /** The preview picture. `thumbnail` is a smaller version of it. */
  image: string;
  thumbnail: string;
  /** The length in seconds, or 0 if it is unknown. */
  duration: number;
  created: number;
}

/** Finds the video for an address that was copied from YouTube or Vimeo. */
export function parseVideoUrl(address: string): LinkedVideo | undefined {
  const url = parseUrl(address.trim());
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;

  const host = url.hostname.replace(/^(www|m|player)\./, '');
  const pathParts = url.pathname.split('/').filter(Boolean);
  if (host === 'vimeo.com') {
    const videoId = findVimeoId(pathParts);
    return videoId ? createLinkedVideo('vimeo', videoId) : undefined;
  }
  if (host === 'youtube.com' || host === 'youtu.be') {
    const videoId = url.searchParams.get('v') ?? pathParts.at(-1) ?? '';
    const isValidId = /^[\w-]{11}$/.test(videoId);
    return isValidId ? createLinkedVideo('youtube', videoId) : undefined;
  }
  return undefined;
}

/** The id of a video on Vimeo, which is a number in its address. */
function findVimeoId(pathParts: string[]): string | undefined {
  // An album or channel can also have a number. The video's number comes after it.
  const isInCollection = /^(?:album|channels|groups|showcase)$/.test(pathParts[0] ?? '');
  const partsWithId = isInCollection ? pathParts.slice(2) : pathParts;
  return partsWithId.find((part) => /^\d+$/.test(part));
}

function createLinkedVideo(type: LinkedVideo['type'], videoId: string): LinkedVideo {
  const image = '/assets/gfx/websites/film.svg';
  return { type, videoId, image, thumbnail: image, duration: 0, created: Date.now() };
}
