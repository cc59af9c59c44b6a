import { readAddress } from '@common/read-address';
import type { LinkPreview } from '@common/wire/chats';
import { insist } from '../handlers';
import { readPublicPage } from '../shared/public-web';

/** What the first page says of itself to which a text links. */
export async function linkPreview(requestedUrl: string): Promise<LinkPreview> {
  const [found = ''] = /\bhttps?:\/\/[^\s<>"]+|\bwww\.[^\s<>"]+/i.exec(requestedUrl) ?? [];
  const address = readAddress(found.startsWith('www') ? `https://${found}` : found);
  insist(address, 'There is no link in this text');
  const page = await readPublicPage(address);
  const meta = (name: string) =>
    decode(new RegExp(`<meta[^>]+${name}"[^>]*content="([^"]*)"`, 'i').exec(page)?.[1]);
  return {
    requestedUrl,
    url: address.href,
    title: meta('og:title') || decode(/<title[^>]*>([^<]*)/i.exec(page)?.[1]) || address.hostname,
    description: meta('og:description') || meta('description'),
    image: /^https:/.test(meta('og:image')) ? meta('og:image') : '',
    video: meta('og:video:secure_url') || meta('og:video:url') || meta('og:video'),
  };
}

function decode(text = ''): string {
  const names: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': '’' };
  return text.replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => names[name] as string).trim();
}
