const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', amp: '&' };

/**
 * What people formatted, as plain text with its paragraphs, for mails and fields. A link is its words and its address.
 * It goes from tag to tag: one expression for all of them would look through the rest of the text at each "<".
 */
export function markupToText(markup: string): string {
  const inOneLine = markup.replace(/\s+/g, (space) => (space.includes('\n') ? ' ' : space));
  const parts: string[] = [];
  let link: { address: string; words: number } | undefined;
  for (const part of textAndTags(inOneLine)) {
    if (!part.startsWith('<') || !part.endsWith('>') || part === '<>') {
      parts.push(part);
    } else if (/^<a\b/i.test(part)) {
      const [, address] = /\bhref="([^"]*)"/i.exec(part) ?? [];
      link = address === undefined ? undefined : { address, words: parts.length };
    } else if (/^<\/a>$/i.test(part)) {
      if (link) {
        parts.push(addressAfter(parts.slice(link.words).join(''), link.address));
      }
      link = undefined;
    } else {
      parts.push(inPlaceOf(part));
    }
  }
  return parts
    .join('')
    .replace(/&(?:#(\d+)|(\w+));/g, (entity, code: string, name: string) =>
      // No character has a higher number.
      Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : (entities[name] ?? entity),
    )
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function textAndTags(markup: string): string[] {
  const parts: string[] = [];
  let from = 0;
  for (;;) {
    const start = markup.indexOf('<', from);
    const end = start < 0 ? -1 : markup.indexOf('>', start);
    if (end < 0) return [...parts, markup.slice(from)];
    parts.push(markup.slice(from, start), markup.slice(start, end + 1));
    from = end + 1;
  }
}

/** Unless the words say it already, or it leads nowhere outside. */
function addressAfter(words: string, address: string): string {
  const isSaid = address.replace(/^(https?:\/\/|mailto:|tel:)/i, '') === words.replace(/^https?:\/\//i, '');
  return isSaid || !/^(https?|mailto|tel):/i.test(address) ? '' : ` (${address})`;
}

function inPlaceOf(tag: string): string {
  if (/^<li\b/i.test(tag)) return '- ';
  if (/^<(br\b|\/li>)/i.test(tag)) return '\n';
  return /^<\/(p|div|ul|ol|h\d)>/i.test(tag) ? '\n\n' : '';
}
