import type { VimblyPost } from '@common/wire/vimbly';

export interface ShareTarget {
  label: string;
  /** A translation key or a text. */
  name: string;
  icon: string;
}

/** Where clubs can share their posts. */
export const socialOptions: readonly ShareTarget[] = [
  { label: 'facebook', name: 'Facebook', icon: 'logo-facebook' },
  { label: 'twitter', name: 'Twitter', icon: 'logo-twitter' },
  { label: 'instagram', name: 'Instagram', icon: 'logo-instagram' },
  { label: 'tiktok', name: 'TikTok', icon: 'logo-tiktok' },
  { label: 'whatsapp', name: 'WhatsApp', icon: 'logo-whatsapp' },
  { label: 'website', name: 'Vimbly.first.website', icon: 'globe-outline' },
];

/** The accounts that were entered before for a network, without duplicates and with the latest first. */
export function findRecentSocial(posts: readonly VimblyPost[], label: string): string[] {
  const latest = [...posts].sort((one, other) => other.modified - one.modified);
  const accounts = latest.flatMap(({ socialHandles }) => socialHandles?.[label]?.detail.trim() || []);
  return [...new Set(accounts)];
}

/** Returns the post's accounts, or a default for each network if none are set. */
export function socialHandlesOf({ socialHandles }: VimblyPost): VimblyPost['socialHandles'] {
  if (socialHandles?.['facebook']) return socialHandles;
  return Object.fromEntries(socialOptions.map(({ label }) => [label, { onOff: false, detail: '' }]));
}
