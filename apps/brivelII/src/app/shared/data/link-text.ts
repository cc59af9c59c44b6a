import { sanitiseToNodes } from '@app/platform/data/markup';
import { LinkifyIt, type Match } from 'linkify-it';

/** Top-level domains that clubs use. The library only knows the oldest ones and those of countries. */
const CLUB_DOMAIN_ENDINGS = [
  'club',
  'football',
  'soccer',
  'rugby',
  'cricket',
  'hockey',
  'basketball',
  'tennis',
  'golf',
  'cat',
  'eus',
  'gal',
  'scot',
  'wales',
  'cymru',
  'london',
];
const linkFinder = new LinkifyIt({ fuzzyLink: true, fuzzyIP: true }).tlds(CLUB_DOMAIN_ENDINGS, true);
const MAX_LINK_TEXT_LENGTH = 25;

/** Turns web and email addresses in a text into links that open outside the app. The text may contain HTML. */
export function linkText(text: string, mode?: 'andFormat' | 'b4r' | 'checkPersonalisation'): string {
  if (!text) return '';
  if (!mode) return addLinks(text);
  if (mode === 'andFormat') return addLinks(text.replace(/\r\n|\r|\n/g, '<br/>'));
  return addLinks(text.replace('_b4r_', '|'));
}

function addLinks(html: string): string {
  // Return early, because most texts contain no address. A full stop at the end of a sentence isn't one.
  const canContainAddress = /[.@:][^\s<]/.test(html);
  if (!canContainAddress) return html;

  const content = sanitiseToNodes(html);
  for (const textNode of textNodesOf(content)) {
    const isInLink = textNode.parentElement?.closest('a');
    if (!isInLink) {
      addLinksToTextNode(textNode);
    }
  }
  const container = document.createElement('div');
  container.append(content);
  return container.innerHTML;
}

function textNodesOf(content: Node): Text[] {
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  const textNodes: Text[] = [];
  while (walker.nextNode()) {
    textNodes.push(walker.currentNode as Text);
  }
  return textNodes;
}

function addLinksToTextNode(textNode: Text): void {
  const matches = linkFinder.match(textNode.data);
  if (!matches) return;

  const newNodes: (string | Node)[] = [];
  let previousEnd = 0;
  for (const match of matches) {
    newNodes.push(textNode.data.slice(previousEnd, match.index), createLink(match));
    previousEnd = match.lastIndex;
  }
  textNode.replaceWith(...newNodes, textNode.data.slice(previousEnd));
}

function createLink({ text, url, schema }: Pick<Match, 'text' | 'url' | 'schema'>): HTMLAnchorElement {
  const link = document.createElement('a');
  link.href = schema ? url : url.replace(/^http:/, 'https:');
  link.target = '_system';
  link.rel = 'noopener noreferrer';
  const isLong = text.length > MAX_LINK_TEXT_LENGTH;
  link.textContent = isLong ? `${text.slice(0, MAX_LINK_TEXT_LENGTH)}…` : text;
  return link;
}
