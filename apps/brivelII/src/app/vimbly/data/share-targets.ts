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

/** The accounts on earlier posts for a social network, without duplicates and with the latest first. */
export function findRecentSocial(posts: readonly VimblyPost[], network: string): string[] {
  const latestFirst = [...posts].sort((first, second) => second.modified - first.modified);
  const accounts = latestFirst.map(({ socialHandles }) => socialHandles?.[network]?.detail.trim() ?? '');
  return [...new Set(accounts.filter(Boolean))];
}

/** The accounts for each network to which the post is shared, or empty ones if none were entered yet. */
export function socialHandlesOf({ socialHandles }: VimblyPost): VimblyPost['socialHandles'] {
  const areAlreadyCreated = !!socialHandles?.['facebook'];
  if (areAlreadyCreated) return socialHandles;
  return Object.fromEntries(socialOptions.map(({ label }) => [label, { onOff: false, detail: '' }]));
}
