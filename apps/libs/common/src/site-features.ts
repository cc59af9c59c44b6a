import type { WebsiteFeature } from './wire/website';

export type FeatureState = 'default' | 'live' | 'expired' | 'denied' | 'requested';

type Dates = Pick<WebsiteFeature, 'defaultOrderIndex' | 'activated' | 'denied' | 'expiry'>;

/** Whether something stands on the first page of the club's website: always, now, or not. */
export function featureStateOf(feature: Dates, now = Date.now()): FeatureState {
  const { defaultOrderIndex = -1, activated, denied, expiry } = feature;
  // They have no end, and may never have been asked for.
  if (defaultOrderIndex > -1) return 'default';
  if (denied > -1) return 'denied';
  if (activated < 0) return 'requested';
  return expiry > now ? 'live' : 'expired';
}
