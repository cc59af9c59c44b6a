import { Environment } from './environment';

interface Hosts {
  scripts?: string[];
  frames?: string[];
  requests?: string[];
}

/** By the setting that switches a service on. */
const services: Partial<Record<keyof typeof Environment, Hosts>> = {
  recaptchaSiteKey: {
    scripts: ['https://www.google.com', 'https://www.gstatic.com'],
    frames: ['https://www.google.com'],
  },
  vimeoPlayer: { frames: ['https://player.vimeo.com'] },
  youtubePlayer: { frames: ['https://www.youtube-nocookie.com'] },
};

/** The outside hosts that a page may turn to. Without keys there is none. */
export function outsideHosts(use: keyof Hosts): string[] {
  return Object.entries(services).flatMap(([key, hosts]) =>
    Environment[key as keyof typeof Environment] ? (hosts[use] ?? []) : [],
  );
}
