import { parseUrl } from '@common/parse-url';
import type { LinkPreview } from '@common/wire/chats';
import { refuseUnless } from '../handlers';
import { readPublicPage } from '../shared/public-web';

/** Loads the title, description and picture of the first page that a text links to. */
export async function loadLinkPreview(requestedUrl: string): Promise<LinkPreview> {
  const [found = ''] = /\bhttps?:\/\/[^\s<>"]+|\bwww\.[^\s<>"]+/i.exec(requestedUrl) ?? [];
  const address = parseUrl(found.startsWith('www') ? `https://${found}` : found);
  refuseUnless(address, 'There is no link in this text');
  const page = await readPublicPage(address);
  // The page can contain anything. Reading it tag by tag stays fast, unlike one regular expression for the whole page.
  const tags = page
    .split(/<meta\s/i)
    .slice(1)
    .reverse();
  const said = new Map(
    tags.map((tag) => [
      /\b(?:property|name)="([^"]*)"/i.exec(tag)?.[1]?.toLowerCase(),
      decode(/\bcontent="([^"]*)"/i.exec(tag)?.[1]),
    ]),
  );
  const meta = (name: string) => said.get(name) ?? '';
  const [, heading = ''] = page.split(/<title\b/i, 2);
  return {
    requestedUrl,
    url: address.href,
    title: meta('og:title') || decode(/^[^>]*>([^<]*)/.exec(heading)?.[1]) || address.hostname,
    description: meta('og:description') || meta('description'),
    image: /^https:/.test(meta('og:image')) ? meta('og:image') : '',
    video: meta('og:video:secure_url') || meta('og:video:url') || meta('og:video'),
  };
}

function decode(text = ''): string {
  const names: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': '’' };
  return text.replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => names[name] as string).trim();
}
