import type { WebsiteFeature } from './wire/website';

export type FeatureState = 'default' | 'live' | 'expired' | 'denied' | 'requested';

type Dates = Pick<WebsiteFeature, 'defaultOrderIndex' | 'activated' | 'denied' | 'expiry'>;

/** Whether a feature is on the first page of the club's website: always, at the moment, or not. */
export function featureStateOf(feature: Dates, now = Date.now()): FeatureState {
  const { defaultOrderIndex = -1, activated, denied, expiry } = feature;
  // Default features don't expire, and they are shown even if nobody has requested them.
  if (defaultOrderIndex > -1) return 'default';
  if (denied > -1) return 'denied';
  if (activated < 0) return 'requested';
  return expiry > now ? 'live' : 'expired';
}
