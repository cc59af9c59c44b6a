import dns from 'node:dns';
import http from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { FileResponse, Refusal, refuseUnless } from '../handlers';

const TIMEOUT_MS = 3000;
/** How much of a page is read, in bytes. This is enough for its title and description. */
const MAX_PAGE_BYTES = 200_000;
const MAX_PICTURE_BYTES = 20_000_000;

/**
 * Private networks, from which the server loads nothing. Otherwise, people could use the server to read pages in its
 * own network.
 */
const privateNetworks = new BlockList();
for (const [net, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  privateNetworks.addSubnet(net, bits);
}

const isPublic = (address: string) => isIP(address) === 4 && !privateNetworks.check(address);

/** Loads a page from the web, if it isn’t in a private network. */
export async function loadPublicPage(address: URL): Promise<string> {
  const page = await loadPublicFile(address, 'text/html', MAX_PAGE_BYTES);
  return page.content.toString();
}

/** Loads a picture from the web, if it isn’t in a private network. */
export async function loadPublicPicture(address: URL): Promise<FileResponse> {
  const { type, content } = await loadPublicFile(address, 'image/*', MAX_PICTURE_BYTES);
  const isPicture = /^image\/[\w.+-]+$/.test(type);
  refuseUnless(isPicture && content.length < MAX_PICTURE_BYTES, 'This picture can’t be shown');
  return new FileResponse(type, content);
}

interface LoadedFile {
  type: string;
  content: Buffer;
}

async function loadPublicFile(address: URL, accept: string, maxBytes: number): Promise<LoadedFile> {
  const { hostname, protocol } = address;
  // `lookUpPublicAddress` is only called for names of hosts. So check IP addresses here.
  const isIPv6 = hostname.startsWith('[');
  const isAllowedHost = isIP(hostname) ? isPublic(hostname) : !isIPv6;
  const isWebAddress = /^https?:$/.test(protocol);
  refuseUnless(isAllowedHost && isWebAddress, 'We can’t open this page');
  return loadFile(address, accept, maxBytes).catch(() => {
    throw new Refusal('We can’t open this page');
  });
}

/**
 * Finds the IP address of a host, and refuses private ones. The connection uses exactly this IP address. A second
 * look-up could return another one, which wasn’t checked.
 */
const lookUpPublicAddress: LookupFunction = (host, options, callback) => {
  dns.lookup(host, { family: 4, all: true }, (error, addresses = []) => {
    const [firstAddress] = addresses;
    const areAllPublic = addresses.every(({ address }) => isPublic(address));
    if (error || !firstAddress || !areAllPublic) {
      callback(error ?? new Error(`${host} has no public address`), '');
    } else if (options.all) {
      callback(null, addresses);
    } else {
      callback(null, firstAddress.address, firstAddress.family);
    }
  });
};

function loadFile(address: URL, accept: string, maxBytes: number): Promise<LoadedFile> {
  const { get } = address.protocol === 'https:' ? https : http;
  const options = {
    lookup: lookUpPublicAddress,
    signal: AbortSignal.timeout(TIMEOUT_MS),
    headers: { accept },
  };
  return new Promise((resolve, reject) => {
    const request = get(address, options, (response) => {
      readResponse(response, maxBytes).then(resolve, reject);
    });
    request.on('error', reject);
  });
}

/** Reads a response, but stops soon after `maxBytes`. */
async function readResponse(response: http.IncomingMessage, maxBytes: number): Promise<LoadedFile> {
  const { statusCode = 0, headers } = response;
  const isRedirect = statusCode >= 300 && statusCode < 400;
  if (isRedirect) throw new Error('A redirect could lead to a private network');

  const parts: Buffer[] = [];
  let size = 0;
  for await (const part of response as AsyncIterable<Buffer>) {
    parts.push(part);
    size += part.length;
    if (size > maxBytes) break;
  }
  const [type = ''] = (headers['content-type'] ?? '').split(';');
  return { type: type.trim(), content: Buffer.concat(parts) };
}
