import { parseUrl } from '@common/parse-url';
import type { World } from '../world';
import { sitesOf } from './demo';

/** Whether a club’s website shows this picture from another website. */
export function isPictureOnWebsite(world: World, address: string): boolean {
  const { protocol = '', origin } = parseUrl(address) ?? {};
  const isOnOtherWebsite = /^https?:$/.test(protocol) && origin !== world.origin;
  if (!isOnOtherWebsite) return false;

  // The requested address is decoded, but pages may contain the encoded form.
  const possibleAddresses = [address, encodeURI(address)];
  const containsAddress = (text: string) =>
    possibleAddresses.some((possibleAddress) => text.includes(JSON.stringify(possibleAddress)));
  return [...sitesOf(world).values()].some(({ pages, files }) => {
    const bannerUrls = Array.from(pages.values(), ({ bannerImageUrl }) => bannerImageUrl);
    const isBanner = bannerUrls.some((url) => possibleAddresses.includes(url));
    return isBanner || [...files.values()].some(containsAddress);
  });
}
