/*
 * Checks which id `parseVideoUrl` finds in addresses from Vimeo and YouTube.
 */
import { expect, it } from 'vitest';
import { parseVideoUrl } from './site-video';

// 3079 numbers a collection, not a video. The parser skips the first two path parts there, so a
// showcase address without a video gives undefined.
it.each([
  ['https://vimeo.com/76979871', '76979871'],
  ['https://vimeo.com/showcase/3079/video/76979871', '76979871'],
  ['https://vimeo.com/album/3079/videos/76979871', '76979871'],
  ['https://vimeo.com/channels/staffpicks/76979871', '76979871'],
  ['https://vimeo.com/channels/3079/76979871', '76979871'],
  ['https://vimeo.com/showcase/3079', undefined],
  ['https://player.vimeo.com/video/76979871', '76979871'],
  ['https://www.youtube.com/watch?v=aqz-KE-bpKQ&t=3', 'aqz-KE-bpKQ'],
])('finds the video at %s', (address, videoId) => {
  expect(parseVideoUrl(address)?.videoId).toBe(videoId);
});
