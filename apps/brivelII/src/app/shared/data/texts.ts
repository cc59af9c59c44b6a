import { currencyCode } from '@common/money';

/** Cuts a long text: limit and what stands for the rest, by default 20 letters and "...". */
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
  /** Searched when the text itself has no hit, and then shown in its place. */
  secondary?: string;
}

/** Marks what a search found, as markup. A long text is cut to the surroundings of its first hit. */
export function highlightSearch(text: string, term: string, { length, secondary }: Highlight = {}): string {
  if (!term) return text;

  // Keyboards and programs write apostrophes in their own ways.
  const pattern = term.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/&#39;|['’]/g, `(?:&#39;|['’])`);
  const hit = new RegExp(pattern, 'i');
  const found = [text, secondary ?? ''].find((within) => hit.test(within));
  if (found === undefined) return text;

  let shown = found.replace(/<[^>]*>/g, '');
  if (length) {
    const { length: long } = signsOf(term);
    const before = length - long - 10;
    const { length: at } = signsOf(shown.slice(0, shown.search(hit)));
    // Far behind, it would be cut off at the end.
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

/** A character reference such as "&amp;" is one sign, whatever letters it is written with. */
const signsOf = (markup: string) => markup.match(/&#?\w+;|[^]/g) ?? [];

/** For the search: each word after the first has to be there. */
export function everyWord(text: string): string {
  return text.trim().replace(/\s+/g, ' +');
}

/** "Club News" becomes "clubNews". */
export function toAnchorText(value: unknown): string {
  return String(value)
    .replace(/[^a-z0-9]/i, '')
    .replace(/^\w|[A-Z]|\b\w/g, (letter, at: number) => (at ? letter.toUpperCase() : letter.toLowerCase()))
    .replace(/\s+/g, '');
}

/** The last part of an address may hold blanks and signs. */
export function siteMediaFile(address: string): string {
  const at = address.lastIndexOf('/');
  return at < 0 ? address : address.slice(0, at + 1) + encodeURIComponent(address.slice(at + 1));
}

/** "£" for "gbp". A currency without a sign of its own keeps its code. */
export function currencySymbol(currency: string): string {
  const code = currencyCode(currency).toUpperCase();
  return { USD: '$', EUR: '€', GBP: '£' }[code] ?? code;
}

export function trimWhitespace(text: string): string {
  return text.trim();
}

/** Leaves out later entries that have the same value there. */
export function uniqBy<T>(list: readonly T[], property: keyof T): T[] {
  const seen = new Set<unknown>();
  return list.filter((entry) => seen.size !== seen.add(entry[property]).size);
}

export function spaceBeforeSecondWord(text: string): string {
  return text.replace(/[A-Z]/g, (letter, at) => (at ? ` ${letter}` : letter));
}
