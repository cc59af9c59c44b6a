import { parseUrl } from '@common/parse-url';
/** The service and id of a video, taken from a file name such as "vimeo_76979871 (1)". */
export function videoOf(fileName: string): { id: string; player: 'vimeo' | 'youtube' } {
  const at = fileName.indexOf('_');
  // If a name is already taken, the library adds a number after a space or in brackets.
  const [id = ''] = fileName.slice(at + 1).split(/[ (]/);
  return { id, player: fileName.startsWith('youtube') ? 'youtube' : 'vimeo' };
}

/** A video that was added to the library. */
export interface SiteFilm {
  type: 'youtube' | 'vimeo';
  videoId: string;
  /** A preview picture, large and small. */
  image: string;
  thumbnail: string;
  /** In seconds, or 0 if unknown. */
  duration: number;
  created: number;
}

/** Finds the video for an address that was copied from YouTube or Vimeo. */
export function filmOf(address: string): SiteFilm | undefined {
  const text = address.trim();
  const url = parseUrl(text);
  const host = url?.hostname.replace(/^(www|m|player)\./, '');
  if (!url || !host || !/^https?:$/.test(url.protocol)) return undefined;

  const parts = url.pathname.split('/').filter(Boolean);
  const still = { duration: 0, created: Date.now() };
  if (host === 'vimeo.com') {
    // An album or channel can also have a number. The video's number comes after it.
    const isWithin = /^(?:album|channels|groups|showcase)$/.test(parts[0] ?? '');
    const videoId = parts.slice(isWithin ? 2 : 0).find((part) => /^\d+$/.test(part));
    const image = '/assets/gfx/websites/film.svg';
    return videoId ? { type: 'vimeo', videoId, image, thumbnail: image, ...still } : undefined;
  }
  if (host !== 'youtube.com' && host !== 'youtu.be') return undefined;

  const videoId = url.searchParams.get('v') ?? parts.at(-1) ?? '';
  if (!/^[\w-]{11}$/.test(videoId)) return undefined;

  const image = '/assets/gfx/websites/film.svg';
  return { type: 'youtube', videoId, image, thumbnail: image, ...still };
}
