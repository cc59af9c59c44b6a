import { parseUrl } from '@common/parse-url';
import type { World } from '../world';
import { sitesOf } from './demo';

/** Whether a club's website shows a picture of another site. */
export function isOnSite(world: World, address: string): boolean {
  const { protocol = '', origin } = parseUrl(address) ?? {};
  if (!/^https?:$/.test(protocol) || origin === world.origin) return false;
  // What was encoded in it comes decoded.
  const written = [address, encodeURI(address)];
  return [...sitesOf(world).values()].some(
    ({ pages, files }) =>
      [...pages.values()].some(({ bannerImageUrl }) => written.includes(bannerImageUrl)) ||
      [...files.values()].some((text) => written.some((one) => text.includes(JSON.stringify(one)))),
  );
}
