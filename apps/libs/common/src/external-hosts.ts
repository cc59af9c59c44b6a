import { Environment } from './environment';

/** The hosts from which a page may load each kind of content. */
interface Hosts {
  scripts?: string[];
  frames?: string[];
  forms?: string[];
  requests?: string[];
  images?: string[];
  videos?: string[];
}

const originOf = (address: string) => new URL(address).origin;

/** The origin of a service. The list is empty if the product's own server takes its place. */
const externalOrigin = (address: string): string[] =>
  address.startsWith(Environment.webHost) ? [] : [originOf(address)];

/** The origin of a service that not every deployment has. The list is empty if there is no address. */
const optionalOrigin = (address: string): string[] => (address ? [originOf(address)] : []);

const hostsIf = (isUsed: unknown, hosts: Hosts): Hosts => (isUsed ? hosts : {});

/** The hosts that each external service needs. A service that isn't set up needs none. */
function hostsOfServices(): Hosts[] {
  const { cardPayments, embedTest, expiryStore, gifs, networkMedia, oldWebApp, pushMessagingConfig } =
    Environment;
  const mediaHosts = [Environment.mediaHost, originOf(Environment.mediaStorage)].filter(
    (host) => host !== Environment.webHost,
  );
  const isOldWebAppExternal = oldWebApp && !Environment.webHost.startsWith(oldWebApp);
  const gifHost = externalOrigin(gifs.host);
  const cardHost = externalOrigin(cardPayments.host);
  const embedHost = optionalOrigin(embedTest.script);
  const mediaCopiesHost = optionalOrigin(expiryStore.host);
  return [
    { images: mediaHosts, videos: mediaHosts, requests: mediaHosts },
    hostsIf(Environment.recaptchaSiteKey || pushMessagingConfig.apiKey, {
      scripts: ['https://www.google.com', 'https://www.gstatic.com'],
      frames: ['https://www.google.com'],
    }),
    { requests: externalOrigin(Environment.mailingList.host) },
    { scripts: embedHost, frames: embedHost },
    { requests: externalOrigin(Environment.addressLookup) },
    hostsIf(isOldWebAppExternal, { frames: [oldWebApp], forms: [oldWebApp] }),
    hostsIf(gifHost.length, { requests: gifHost, images: ['https://*.giphy.com'] }),
    { frames: externalOrigin(Environment.vimeoPlayer) },
    { requests: cardHost, frames: cardHost },
    hostsIf(Environment.renderService.publicToken, { frames: ['https://creatomate.com'] }),
    { frames: externalOrigin(Environment.sitePreview) },
    { images: networkMedia, videos: networkMedia },
    { images: mediaCopiesHost, videos: mediaCopiesHost, requests: mediaCopiesHost },
    { requests: optionalOrigin(expiryStore.copyService) },
    hostsIf(Environment.youtubePlayer, { frames: ['https://www.youtube-nocookie.com'] }),
    hostsIf(Environment.signIn.apple.clientId, { scripts: ['https://appleid.cdn-apple.com'] }),
    hostsIf(Environment.googleMapsApiKey, {
      scripts: ['https://maps.googleapis.com'],
      images: ['https://maps.googleapis.com', 'https://maps.gstatic.com'],
      requests: [originOf(Environment.mapsHost), 'https://maps.googleapis.com'],
    }),
    hostsIf(pushMessagingConfig.apiKey, { requests: [originOf(Environment.identityHost)] }),
  ];
}

/** The external hosts that a page may load something from. Without any keys there are none. */
export function externalHosts(use: keyof Hosts): string[] {
  return hostsOfServices().flatMap((hosts) => hosts[use] ?? []);
}
