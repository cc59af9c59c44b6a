import { sanitiseToNodes } from '@app/platform/data/markup';
import { LinkifyIt } from 'linkify-it';

/** Top-level domains that clubs use. The library only knows the oldest ones and those of countries. */
const clubEndings = [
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
const finder = new LinkifyIt({ fuzzyLink: true, fuzzyIP: true }).tlds(clubEndings, true);
const longest = 25;

/** Turns web and email addresses in a text into links that open outside the app. The text may contain HTML. */
export function linkText(text: string, mode?: 'andFormat' | 'b4r' | 'checkPersonalisation'): string {
  if (!text) return '';
  if (mode === 'andFormat') return withLinks(text.replace(/\r\n|\r|\n/g, '<br/>'));
  return withLinks(mode ? text.replace('_b4r_', '|') : text);
}

function withLinks(text: string): string {
  // Return early, because most texts contain no address.
  if (!/[.@:]/.test(text)) return text;

  const nodes = sanitiseToNodes(text);
  const walker = document.createTreeWalker(nodes, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    texts.push(walker.currentNode as Text);
  }
  for (const part of texts) {
    if (!part.parentElement?.closest('a')) {
      link(part);
    }
  }

  const holder = document.createElement('div');
  holder.append(nodes);
  return holder.innerHTML;
}

function link(part: Text): void {
  const found = finder.match(part.data);
  if (!found) return;

  const pieces: (string | Node)[] = [];
  let end = 0;
  for (const { index, lastIndex, text, url, schema } of found) {
    const anchor = document.createElement('a');
    anchor.href = schema ? url : url.replace(/^http:/, 'https:');
    anchor.target = '_system';
    anchor.rel = 'noopener noreferrer';
    anchor.textContent = text.length > longest ? `${text.slice(0, longest)}…` : text;
    pieces.push(part.data.slice(end, index), anchor);
    end = lastIndex;
  }
  part.replaceWith(...pieces, part.data.slice(end));
}
