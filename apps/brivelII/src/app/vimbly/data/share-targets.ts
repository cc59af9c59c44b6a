import type { VimblyPost } from '@common/wire/vimbly';

export interface ShareTarget {
  label: string;
  /** Key or text. */
  name: string;
  icon: string;
}

/** Where clubs show what they make. */
export const socialOptions: readonly ShareTarget[] = [
  { label: 'facebook', name: 'Facebook', icon: 'logo-facebook' },
  { label: 'twitter', name: 'Twitter', icon: 'logo-twitter' },
  { label: 'instagram', name: 'Instagram', icon: 'logo-instagram' },
  { label: 'tiktok', name: 'TikTok', icon: 'logo-tiktok' },
  { label: 'whatsapp', name: 'WhatsApp', icon: 'logo-whatsapp' },
  { label: 'website', name: 'Vimbly.first.website', icon: 'globe-outline' },
];

/** The accounts that were named for a place so far, each once, the latest first. */
export function findRecentSocial(posts: readonly VimblyPost[], label: string): string[] {
  const latest = [...posts].sort((one, other) => other.modified - one.modified);
  const accounts = latest.flatMap(({ socialHandles }) => socialHandles?.[label]?.detail.trim() || []);
  return [...new Set(accounts)];
}

/** A post knows all places as soon as it knows one. */
export function handlesOf({ socialHandles }: VimblyPost): VimblyPost['socialHandles'] {
  if (socialHandles?.['facebook']) return socialHandles;
  return Object.fromEntries(socialOptions.map(({ label }) => [label, { onOff: false, detail: '' }]));
}
