import { currencyCode } from '@common/money';

/** Shortens a long text. The options are the maximum length and the text at the end, by default 20 and "...". */
export function truncate(
  text: string | null | undefined,
  options?: [limit?: number, trail?: string],
): string {
  if (!text) return '';
  const [limit = 20, trail = '...'] = Array.isArray(options) ? options : [];
  return text.length > limit ? text.slice(0, limit) + trail : text;
}

export interface Highlight {
  length?: number;
  /** Another text that is searched and shown if the main text doesn't contain the term. */
  secondary?: string;
}

/**
 * Highlights a search term in a text and returns HTML. With `length`, only the part around the first match is shown.
 */
export function highlightSearch(text: string, term: string, { length, secondary }: Highlight = {}): string {
  if (!term) return text;

  // Match all kinds of apostrophes, because keyboards and programs use different ones.
  const pattern = term.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/&#39;|['’]/g, `(?:&#39;|['’])`);
  const hit = new RegExp(pattern, 'i');
  const found = [text, secondary ?? ''].find((within) => hit.test(within));
  if (found === undefined) return text;

  let shown = found.replace(/<[^>]*>/g, '');
  if (length) {
    const { length: long } = signsOf(term);
    const before = length - long - 10;
    const { length: at } = signsOf(shown.slice(0, shown.search(hit)));
    // Start later if the match would be cut off at the end.
    const start = at + long - before + 3 > length ? at - before : before;
    if (before > 0 && at > before) {
      shown = `...${signsOf(shown).slice(start).join('')}`;
    }
    const signs = signsOf(shown);
    if (signs.length > length) {
      shown = `${signs.slice(0, length).join('')}...`;
    }
  }
  const hits = new RegExp(`(${pattern})|&#?\\w+;`, 'gi');
  return shown
    .replace(/</g, '&lt;')
    .replace(hits, (part, hit?: string) => (hit ? `<span class='highlight'>${hit}</span>` : part));
}

/** Splits HTML into characters. A character reference such as "&amp;" counts as one. */
const signsOf = (markup: string) => markup.match(/&#?\w+;|[^]/g) ?? [];

/** Changes a search term so that all of its words have to be found. */
export function everyWord(text: string): string {
  return text.trim().replace(/\s+/g, ' +');
}

/** Changes a heading such as "Club News" to "clubNews", to use it as an anchor. */
export function toAnchorText(value: unknown): string {
  return String(value)
    .replace(/[^a-z0-9]/i, '')
    .replace(/^\w|[A-Z]|\b\w/g, (letter, at: number) => (at ? letter.toUpperCase() : letter.toLowerCase()))
    .replace(/\s+/g, '');
}

/** Escapes the last part of an address, which may contain spaces and special characters. */
export function siteMediaFile(address: string): string {
  const at = address.lastIndexOf('/');
  return at < 0 ? address : address.slice(0, at + 1) + encodeURIComponent(address.slice(at + 1));
}

/** Returns the symbol of a currency, such as "£" for "gbp", or its code if there is none. */
export function currencySymbol(currency: string): string {
  const code = currencyCode(currency).toUpperCase();
  return { USD: '$', EUR: '€', GBP: '£' }[code] ?? code;
}

export function trimWhitespace(text: string): string {
  return text.trim();
}

/** Removes entries that have the same value in this field as an earlier one. */
export function uniqBy<T>(list: readonly T[], property: keyof T): T[] {
  const seen = new Set<unknown>();
  return list.filter((entry) => seen.size !== seen.add(entry[property]).size);
}

export function spaceBeforeSecondWord(text: string): string {
  return text.replace(/[A-Z]/g, (letter, at) => (at ? ` ${letter}` : letter));
}
