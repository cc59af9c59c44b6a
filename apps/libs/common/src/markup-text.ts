const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', amp: '&' };

/**
 * Turns formatted text into plain text with paragraphs, for emails and text fields. The address of a link follows its text.
 * This goes from tag to tag, because a regular expression for everything would be very slow if a text contains many "<".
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
      // No Unicode character has a higher number.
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

/**
 * The address of a link in brackets. It is left out if the link's text already shows it, or if it isn't a complete address.
 */
function addressAfter(words: string, address: string): string {
  const isSaid = address.replace(/^(https?:\/\/|mailto:|tel:)/i, '') === words.replace(/^https?:\/\//i, '');
  return isSaid || !/^(https?|mailto|tel):/i.test(address) ? '' : ` (${address})`;
}

function inPlaceOf(tag: string): string {
  if (/^<li\b/i.test(tag)) return '- ';
  if (/^<(br\b|\/li>)/i.test(tag)) return '\n';
  return /^<\/(p|div|ul|ol|h\d)>/i.test(tag) ? '\n\n' : '';
}
