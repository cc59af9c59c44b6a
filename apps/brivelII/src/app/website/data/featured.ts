import { type FeatureState, featureStateOf } from '@common/site-features';
import type { SitePage, WebsiteFeature } from '@common/wire/website';

/** The maximum number of featured items on the home page. */
export const MAX_FEATURES = 5;

/** The featured items with this status, in the order in which they are listed. */
export function featuresWithStatus<Feature extends WebsiteFeature>(
  status: FeatureState,
  features: readonly Feature[],
): Feature[] {
  const sortKeys: Record<FeatureState, (feature: Feature) => number> = {
    default: ({ defaultOrderIndex = 0 }) => defaultOrderIndex,
    live: ({ activated }) => activated,
    requested: ({ requested }) => requested,
    expired: ({ expiry }) => -expiry,
    denied: ({ denied }) => -denied,
  };
  const sortKey = sortKeys[status];
  return features
    .filter((feature) => featureStateOf(feature) === status)
    .sort((first, second) => sortKey(first) - sortKey(second));
}

/**
 * The address of the picture for a featured item: its own picture, or else that of its page, or else the website's
 * default.
 */
export function featureImageUrl(
  { overideImageUrl, imageUrl }: Pick<WebsiteFeature, 'overideImageUrl' | 'imageUrl'>,
  page: Pick<SitePage, 'bannerImageUrl'> | undefined,
  defaultHeaderImage: string | undefined,
): string {
  const storedPageImage = page ? page.bannerImageUrl : imageUrl;
  // Some records contain the text "null" in place of an address.
  const pageImage = storedPageImage === 'null' ? '' : storedPageImage;
  return overideImageUrl || pageImage || defaultHeaderImage || '';
}
