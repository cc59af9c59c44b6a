import { parseUrl } from '@common/parse-url';
import type { LinkPreview } from '@common/wire/chats';
import { refuseUnless } from '../handlers';
import { loadPublicPage } from '../shared/public-web';

/** Loads the title, description and picture of the first page that a text links to. */
export async function loadLinkPreview(text: string): Promise<LinkPreview> {
  const [link = ''] = /\bhttps?:\/\/[^\s<>"]+|\bwww\.[^\s<>"]+/i.exec(text) ?? [];
  const url = parseUrl(link.startsWith('www') ? `https://${link}` : link);
  refuseUnless(url, 'There is no link in this text');

  const page = await loadPublicPage(url);
  const metaTags = readMetaTags(page);
  const contentOf = (name: string) => metaTags.get(name) ?? '';
  const image = contentOf('og:image');
  return {
    requestedUrl: text,
    url: url.href,
    title: contentOf('og:title') || readTitle(page) || url.hostname,
    description: contentOf('og:description') || contentOf('description'),
    image: image.startsWith('https:') ? image : '',
    video: contentOf('og:video:secure_url') || contentOf('og:video:url') || contentOf('og:video'),
  };
}

/** The contents of a page’s `meta` tags, by their names. If several have the same name, the first one counts. */
function readMetaTags(page: string): Map<string | undefined, string> {
  // Reading the page tag by tag is fast, whatever the page contains. One regular expression for the whole page could
  // take very long.
  const tags = page.split(/<meta\s/i).slice(1);
  const entries = tags.map((tag): [string | undefined, string] => {
    const name = /\b(?:property|name)="([^"]*)"/i.exec(tag)?.[1]?.toLowerCase();
    const content = /\bcontent="([^"]*)"/i.exec(tag)?.[1];
    return [name, decodeHtml(content)];
  });
  return new Map(entries.reverse());
}

function readTitle(page: string): string {
  const [, titleAndRest = ''] = page.split(/<title\b/i, 2);
  return decodeHtml(/^[^>]*>([^<]*)/.exec(titleAndRest)?.[1]);
}

function decodeHtml(text = ''): string {
  const characters: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': '’' };
  return text.replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => characters[name] as string).trim();
}
