const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', amp: '&' };

/**
 * Turns formatted text into plain text with paragraphs, for emails and text fields. The address of a link follows its text.
 * This goes from tag to tag, because a regular expression for everything would be very slow if a text contains many "<".
 */
export function markupToText(markup: string): string {
  const withoutLineBreaks = markup.replace(/\s+/g, (space) => (space.includes('\n') ? ' ' : space));
  const result: string[] = [];
  let link: { address: string; textStart: number } | undefined;

  for (const part of splitAtTags(withoutLineBreaks)) {
    const isTag = part.startsWith('<') && part.endsWith('>') && part !== '<>';
    if (!isTag) {
      result.push(part);
    } else if (/^<a\b/i.test(part)) {
      const address = /\bhref="([^"]*)"/i.exec(part)?.[1];
      link = address === undefined ? undefined : { address, textStart: result.length };
    } else if (/^<\/a>$/i.test(part)) {
      if (link) {
        const linkText = result.slice(link.textStart).join('');
        result.push(addressInBrackets(linkText, link.address));
      }
      link = undefined;
    } else {
      result.push(textForTag(part));
    }
  }

  return decodeEntities(result.join(''))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function decodeEntities(text: string): string {
  return text.replace(/&(?:#(\d+)|(\w+));/g, (entity, code: string, name: string) => {
    const isCharacterCode = Number(code) <= MAX_CHARACTER_CODE;
    return isCharacterCode ? String.fromCodePoint(Number(code)) : (entities[name] ?? entity);
  });
}

/** The highest number of a Unicode character. */
const MAX_CHARACTER_CODE = 0x10ffff;

/** Splits HTML into its tags and the texts between them. */
function splitAtTags(markup: string): string[] {
  const parts: string[] = [];
  let position = 0;
  for (;;) {
    const tagStart = markup.indexOf('<', position);
    const tagEnd = tagStart < 0 ? -1 : markup.indexOf('>', tagStart);
    if (tagEnd < 0) return [...parts, markup.slice(position)];

    parts.push(markup.slice(position, tagStart), markup.slice(tagStart, tagEnd + 1));
    position = tagEnd + 1;
  }
}

/**
 * The address of a link in brackets. It is left out if the link's text already shows it, or if it isn't a complete address.
 */
function addressInBrackets(linkText: string, address: string): string {
  const isCompleteAddress = /^(https?|mailto|tel):/i.test(address);
  const addressWithoutProtocol = address.replace(/^(https?:\/\/|mailto:|tel:)/i, '');
  const isShownAlready = addressWithoutProtocol === linkText.replace(/^https?:\/\//i, '');
  return isCompleteAddress && !isShownAlready ? ` (${address})` : '';
}

function textForTag(tag: string): string {
  if (/^<li\b/i.test(tag)) return '- ';
  if (/^<(br\b|\/li>)/i.test(tag)) return '\n';

  const isEndOfParagraph = /^<\/(p|div|ul|ol|h\d)>/i.test(tag);
  return isEndOfParagraph ? '\n\n' : '';
}
