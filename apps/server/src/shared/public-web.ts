import dns from 'node:dns';
import http from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { FileResponse, refuseUnless } from '../handlers';

const TIMEOUT_MS = 3000;
/** How much of a page is read, in bytes. Its title and description are at the beginning. */
const MAX_PAGE_BYTES = 200_000;
const MAX_PICTURE_BYTES = 20_000_000;

/** Addresses in private networks. The server must not send requests there for anybody. */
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
export async function readPublicPage(address: URL): Promise<string> {
  return (await loadPublicFile(address, 'text/html', MAX_PAGE_BYTES)).content.toString();
}

/** Loads a picture from the web, if it isn’t in a private network. */
export async function readPublicPicture(address: URL): Promise<FileResponse> {
  const { type, content } = await loadPublicFile(address, 'image/*', MAX_PICTURE_BYTES);
  refuseUnless(
    /^image\/[\w.+-]+$/.test(type) && content.length < MAX_PICTURE_BYTES,
    'This picture can’t be shown',
  );
  return new FileResponse(type, content);
}

interface LoadedFile {
  type: string;
  content: Buffer;
}

async function loadPublicFile(address: URL, accept: string, longest: number): Promise<LoadedFile> {
  const { hostname, protocol } = address;
  // If the address is a number, the connection doesn’t call `lookUp`, so check it here.
  const isOutside = isIP(hostname) ? isPublic(hostname) : !hostname.startsWith('[');
  refuseUnless(isOutside && /^https?:$/.test(protocol), 'We can’t open this page');
  return loadFile(address, accept, longest).catch(
    () => refuseUnless(false, 'We can’t open this page') as never,
  );
}

/**
 * Finds and checks the address of a host. The connection uses this very address, because the name could lead to another
 * one a moment later.
 */
const lookUpPublicAddress: LookupFunction = (host, options, answer) => {
  dns.lookup(host, { family: 4, all: true }, (error, found = []) => {
    const [first] = found;
    const fault =
      error ?? (first && found.every(({ address }) => isPublic(address)) ? null : new Error(host));
    if (fault || !first) {
      answer(fault, '');
    } else if (options.all) {
      answer(null, found);
    } else {
      answer(null, first.address, first.family);
    }
  });
};

function loadFile(address: URL, accept: string, longest: number): Promise<LoadedFile> {
  const { get } = address.protocol === 'https:' ? https : http;
  return new Promise((done, fail) => {
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    const request = get(
      address,
      { lookup: lookUpPublicAddress, signal, headers: { accept } },
      async (answer) => {
        // A redirect could lead to a private network.
        if (Math.floor((answer.statusCode ?? 0) / 100) === 3) return fail(new Error('It leads elsewhere'));
        try {
          const parts: Buffer[] = [];
          let size = 0;
          for await (const part of answer as AsyncIterable<Buffer>) {
            parts.push(part);
            size += part.length;
            if (size > longest) break;
          }
          const [type = ''] = (answer.headers['content-type'] ?? '').split(';');
          done({ type: type.trim(), content: Buffer.concat(parts) });
        } catch (error) {
          fail(error);
        }
      },
    );
    request.on('error', fail);
  });
}
