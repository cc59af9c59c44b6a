import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';
import type { LinkPreview } from '@common/wire/chats';
import { insist } from '../handlers';

const PATIENCE = 3000;
/** What a page says of itself stands at its start. */
const LONGEST = 200_000;

/** Addresses of this machine and its neighbours: nobody may have the server ask there. */
const inside = new BlockList();
for (const [net, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const) {
  inside.addSubnet(net, bits);
}

/** What the first page says of itself to which a text links. */
export async function linkPreview(requestedUrl: string): Promise<LinkPreview> {
  const [found = ''] = /\bhttps?:\/\/[^\s<>"]+|\bwww\.[^\s<>"]+/i.exec(requestedUrl) ?? [];
  insist(found, 'There is no link in this text');
  const address = new URL(found.startsWith('www') ? `https://${found}` : found);
  const page = await readPublicPage(address);
  const meta = (name: string) =>
    decode(new RegExp(`<meta[^>]+${name}"[^>]*content="([^"]*)"`, 'i').exec(page)?.[1]);
  return {
    requestedUrl,
    url: address.href,
    title: meta('og:title') || decode(/<title[^>]*>([^<]*)/i.exec(page)?.[1]) || address.hostname,
    description: meta('og:description') || meta('description'),
    image: /^https:/.test(meta('og:image')) ? meta('og:image') : '',
  };
}

/** What a page on the web holds, if anybody may see it. */
export async function readPublicPage(address: URL): Promise<string> {
  await insistPublic(address.hostname);
  return read(address);
}

async function insistPublic(host: string): Promise<void> {
  const addresses = isIP(host)
    ? [{ address: host, family: 4 }]
    : await lookup(host, { all: true }).catch(() => []);
  const isPublic = addresses.every(({ address, family }) => family === 4 && !inside.check(address));
  insist(addresses.length && isPublic, 'This page can’t be reached');
}

async function read(address: URL): Promise<string> {
  try {
    // A page that sends elsewhere could send inside.
    const answer = await fetch(address, { redirect: 'error', signal: AbortSignal.timeout(PATIENCE) });
    let page = '';
    const decoder = new TextDecoder();
    for await (const part of answer.body ?? []) {
      page += decoder.decode(part as Uint8Array, { stream: true });
      if (page.length > LONGEST) break;
    }
    return page;
  } catch {
    insist(false, 'This page can’t be reached');
  }
}

function decode(text = ''): string {
  const names: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': '’' };
  return text.replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => names[name] as string).trim();
}
