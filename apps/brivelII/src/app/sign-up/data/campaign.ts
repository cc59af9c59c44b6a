import { DAY_MS } from '@common/time';

const STORAGE_KEY = 'campaign';

/** The parameters of the link that brought somebody here. */
export interface Campaign {
  freeFolderCode: string;
  sqpTypeRef: string;
  referrer: string;
}

const NO_CAMPAIGN: Campaign = { freeFolderCode: '', sqpTypeRef: '', referrer: '' };

/** Stores the campaign for all tabs, because the link in the email for signing up opens in a new tab. */
export function storeCampaign(campaign: Campaign): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ ...campaign, time: Date.now() }));
  } catch {
    // Storage is blocked, so the campaign is only known until the page is closed.
  }
}

/** The campaign whose link brought this visitor, or an empty one if that was over a day ago. */
export function storedCampaign(): Campaign {
  try {
    const storedText = localStorage.getItem(STORAGE_KEY) ?? '{}';
    const { time: storedAt, ...campaign } = JSON.parse(storedText) as Partial<Campaign> & { time?: number };
    const isRecent = !!storedAt && Date.now() - storedAt < DAY_MS;
    return isRecent ? { ...NO_CAMPAIGN, ...campaign } : NO_CAMPAIGN;
  } catch {
    return NO_CAMPAIGN;
  }
}

export function removeStoredCampaign(): void {
  try {
    localStorage.removeItem(STORAGE_KEY);
  } catch {
    // Storage is blocked, so there is nothing to remove.
  }
}
