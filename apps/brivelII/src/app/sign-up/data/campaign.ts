import { DAY_MS } from '@common/time';

const key = 'campaign';

/** What the address offered that brought somebody here. */
export interface Campaign {
  freeFolderCode: string;
  sqpTypeRef: string;
  referrer: string;
}

const none: Campaign = { freeFolderCode: '', sqpTypeRef: '', referrer: '' };

/** The link in the mail that signs a person up opens in a tab of its own, so it is kept for the whole device. */
export function keepCampaign(campaign: Campaign): void {
  try {
    localStorage.setItem(key, JSON.stringify({ ...campaign, time: Date.now() }));
  } catch {
    // A browser that keeps nothing remembers it for this page only.
  }
}

/** Nothing any more after a day. */
export function keptCampaign(): Campaign {
  try {
    const { time, ...kept } = JSON.parse(localStorage.getItem(key) ?? '{}') as Partial<Campaign> & {
      time?: number;
    };
    return time && Date.now() - time < DAY_MS ? { ...none, ...kept } : none;
  } catch {
    return none;
  }
}

export function forgetCampaign(): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Then nothing was kept.
  }
}
