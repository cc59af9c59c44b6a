import { type FeatureState, featureStateOf } from '@common/site-features';
import type { SitePage, WebsiteFeature } from '@common/wire/website';

/** The first page has room for these. */
export const REEL = 5;

/** Those of one state, in the order in which they are shown. */
export function featuresIn<Feature extends WebsiteFeature>(
  state: FeatureState,
  features: readonly Feature[],
): Feature[] {
  const order: Record<FeatureState, (feature: Feature) => number> = {
    default: ({ defaultOrderIndex = 0 }) => defaultOrderIndex,
    live: ({ activated }) => activated,
    requested: ({ requested }) => requested,
    expired: ({ expiry }) => -expiry,
    denied: ({ denied }) => -denied,
  };
  const place = order[state];
  return features
    .filter((feature) => featureStateOf(feature) === state)
    .sort((one, other) => place(one) - place(other));
}

/** Of an event its own, else that of the page as it is now. */
export function featurePicture(
  { overideImageUrl, imageUrl }: Pick<WebsiteFeature, 'overideImageUrl' | 'imageUrl'>,
  page: Pick<SitePage, 'bannerImageUrl'> | undefined,
  defaultHeaderImage: string | undefined,
): string {
  const own = page ? page.bannerImageUrl : imageUrl;
  return overideImageUrl || (own === 'null' ? '' : own) || defaultHeaderImage || '';
}
