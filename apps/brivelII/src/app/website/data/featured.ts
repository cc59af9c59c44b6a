import { type FeatureState, featureStateOf } from '@common/site-features';
import type { SitePage, WebsiteFeature } from '@common/wire/website';

/** The maximum number of featured items on the home page. */
export const REEL = 5;

/** The features with this status, in the order in which they are shown. */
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

/** The picture of a feature: its own, that of the current page, or the website's default. */
export function featurePicture(
  { overideImageUrl, imageUrl }: Pick<WebsiteFeature, 'overideImageUrl' | 'imageUrl'>,
  page: Pick<SitePage, 'bannerImageUrl'> | undefined,
  defaultHeaderImage: string | undefined,
): string {
  const own = page ? page.bannerImageUrl : imageUrl;
  return overideImageUrl || (own === 'null' ? '' : own) || defaultHeaderImage || '';
}
