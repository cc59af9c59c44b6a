import { parseUrl } from '@common/parse-url';
import type { World } from '../world';
import { sitesOf } from './demo';

/** Whether a club’s website shows this picture from another website. */
export function isPictureOnWebsite(world: World, address: string): boolean {
  const { protocol = '', origin } = parseUrl(address) ?? {};
  if (!/^https?:$/.test(protocol) || origin === world.origin) return false;
  // The address arrives decoded, but may be stored in its encoded form.
  const written = [address, encodeURI(address)];
  return [...sitesOf(world).values()].some(
    ({ pages, files }) =>
      [...pages.values()].some(({ bannerImageUrl }) => written.includes(bannerImageUrl)) ||
      [...files.values()].some((text) => written.some((one) => text.includes(JSON.stringify(one)))),
  );
}
