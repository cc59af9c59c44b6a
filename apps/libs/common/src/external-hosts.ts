import { Environment } from './environment';

interface Hosts {
  scripts?: string[];
  frames?: string[];
  forms?: string[];
  requests?: string[];
  images?: string[];
  videos?: string[];
}

/** The hosts that each external service needs. They are only allowed if the setting in front of them is filled in. */
const services = (): [setting: unknown, hosts: Hosts][] => [
  ...[Environment.mediaHost, new URL(Environment.mediaStorage).origin].map((host): [boolean, Hosts] => [
    host !== Environment.webHost,
    { images: [host], videos: [host], requests: [host] },
  ]),
  [
    Environment.recaptchaSiteKey || Environment.pushMessagingConfig.apiKey,
    {
      scripts: ['https://www.google.com', 'https://www.gstatic.com'],
      frames: ['https://www.google.com'],
    },
  ],
  [
    !Environment.mailingList.host.startsWith(Environment.webHost),
    { requests: [new URL(Environment.mailingList.host).origin] },
  ],
  ...[Environment.embedTest.script].filter(Boolean).map((script): [string, Hosts] => {
    const { origin } = new URL(script);
    return [script, { scripts: [origin], frames: [origin] }];
  }),
  [
    !Environment.addressLookup.startsWith(Environment.webHost),
    { requests: [new URL(Environment.addressLookup).origin] },
  ],
  [
    Environment.oldWebApp && !Environment.webHost.startsWith(Environment.oldWebApp),
    { frames: [Environment.oldWebApp], forms: [Environment.oldWebApp] },
  ],
  [
    !Environment.gifs.host.startsWith(Environment.webHost),
    { requests: [new URL(Environment.gifs.host).origin], images: ['https://*.giphy.com'] },
  ],
  [
    !Environment.vimeoPlayer.startsWith(Environment.webHost),
    { frames: [new URL(Environment.vimeoPlayer).origin] },
  ],
  [
    !Environment.cardPayments.host.startsWith(Environment.webHost),
    {
      requests: [new URL(Environment.cardPayments.host).origin],
      frames: [new URL(Environment.cardPayments.host).origin],
    },
  ],
  [Environment.renderService.publicToken, { frames: ['https://creatomate.com'] }],
  [
    !Environment.sitePreview.startsWith(Environment.webHost),
    { frames: [new URL(Environment.sitePreview).origin] },
  ],
  [true, { images: Environment.networkMedia, videos: Environment.networkMedia }],
  ...[Environment.expiryStore.host].filter(Boolean).map((store): [string, Hosts] => {
    const { origin } = new URL(store);
    return [store, { images: [origin], videos: [origin], requests: [origin] }];
  }),
  ...[Environment.expiryStore.copyService]
    .filter(Boolean)
    .map((service): [string, Hosts] => [service, { requests: [new URL(service).origin] }]),
  [Environment.youtubePlayer, { frames: ['https://www.youtube-nocookie.com'] }],
  [Environment.signIn.apple.clientId, { scripts: ['https://appleid.cdn-apple.com'] }],
  [
    Environment.googleMapsApiKey,
    {
      scripts: ['https://maps.googleapis.com'],
      images: ['https://maps.googleapis.com', 'https://maps.gstatic.com'],
      requests: [new URL(Environment.mapsHost).origin, 'https://maps.googleapis.com'],
    },
  ],
  [Environment.pushMessagingConfig.apiKey, { requests: [new URL(Environment.identityHost).origin] }],
];

/** The external hosts that a page may load something from. Without any keys there are none. */
export function externalHosts(use: keyof Hosts): string[] {
  return services().flatMap(([setting, hosts]) => (setting ? (hosts[use] ?? []) : []));
}
