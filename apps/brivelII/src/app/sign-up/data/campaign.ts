import { DAY_MS } from '@common/time';

const key = 'campaign';

/** The parameters of the link that brought somebody here. */
export interface Campaign {
  freeFolderCode: string;
  sqpTypeRef: string;
  referrer: string;
}

const none: Campaign = { freeFolderCode: '', sqpTypeRef: '', referrer: '' };

/** Stores the campaign for all tabs, because the link in the email for signing up opens in a new tab. */
export function storeCampaign(campaign: Campaign): void {
  try {
    localStorage.setItem(key, JSON.stringify({ ...campaign, time: Date.now() }));
  } catch {
    // Storage is blocked, so the campaign is only known until the page is closed.
  }
}

/** The campaign whose link brought this visitor, or an empty one if that was over a day ago. */
export function storedCampaign(): Campaign {
  try {
    const { time, ...kept } = JSON.parse(localStorage.getItem(key) ?? '{}') as Partial<Campaign> & {
      time?: number;
    };
    return time && Date.now() - time < DAY_MS ? { ...none, ...kept } : none;
  } catch {
    return none;
  }
}

export function removeStoredCampaign(): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Storage is blocked, so there is nothing to remove.
  }
}
