const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', amp: '&' };

/** What people formatted, as plain text with its paragraphs, for mails and fields. A link is its words and its address. */
export function markupToText(markup: string): string {
  return markup
    .replace(/\s*\n\s*/g, ' ')
    .replace(/<a\b[^>]*?\bhref="([^"]*)"[^>]*>(.*?)<\/a>/gi, (_, address: string, words: string) => {
      const isSaid =
        address.replace(/^(https?:\/\/|mailto:|tel:)/i, '') === words.replace(/^https?:\/\//i, '');
      return isSaid || !/^(https?|mailto|tel):/i.test(address) ? words : `${words} (${address})`;
    })
    .replace(/<li\b[^>]*>/gi, '- ')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<\/li>/gi, '\n')
    .replace(/<\/(p|div|ul|ol|h\d)>/gi, '\n\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&(?:#(\d+)|(\w+));/g, (entity, code: string, name: string) =>
      // No character has a higher number.
      Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : (entities[name] ?? entity),
    )
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
