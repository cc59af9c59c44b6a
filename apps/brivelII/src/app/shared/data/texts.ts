import { currencyCode } from '@common/money';

/** Shortens a long text. The options are the maximum length and the text at the end, by default 20 and "...". */
export function truncate(
  text: string | null | undefined,
  options?: [maxLength?: number, ending?: string],
): string {
  if (!text) return '';
  const [maxLength = 20, ending = '...'] = Array.isArray(options) ? options : [];
  return text.length > maxLength ? text.slice(0, maxLength) + ending : text;
}

export interface Highlight {
  length?: number;
  /** Another text that is searched and shown if the main text doesn't contain the term. */
  secondary?: string;
}

/**
 * Highlights a search term in a text and returns HTML. With `length`, only the part around the first match is shown.
 */
export function highlightSearch(text: string, term: string, options: Highlight = {}): string {
  if (!term) return text;

  const termPattern = searchPatternOf(term);
  const termRegExp = new RegExp(termPattern, 'i');
  const matchingText = [text, options.secondary ?? ''].find((candidate) => termRegExp.test(candidate));
  if (matchingText === undefined) return text;

  const textWithoutTags = matchingText.replace(/<[^>]*>/g, '');
  const visibleText = options.length
    ? cutAroundMatch(textWithoutTags, termRegExp, charactersOf(term).length, options.length)
    : textWithoutTags;
  // Skip character references, such as "&amp;", so that a search for "amp" doesn't change them.
  const termOrReference = new RegExp(`(${termPattern})|&#?\\w+;`, 'gi');
  return visibleText
    .replace(/</g, '&lt;')
    .replace(termOrReference, (match, foundTerm?: string) =>
      foundTerm ? `<span class='highlight'>${foundTerm}</span>` : match,
    );
}

/** Returns a pattern that matches all kinds of apostrophes, because keyboards and programs use different ones. */
function searchPatternOf(term: string): string {
  const escapedTerm = term.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  return escapedTerm.replace(/&#39;|['’]/g, `(?:&#39;|['’])`);
}

/** Shortens a text to `maxLength` characters, so that the first match stays visible. */
function cutAroundMatch(text: string, termRegExp: RegExp, termLength: number, maxLength: number): string {
  const characters = charactersOf(text);
  const matchStart = charactersOf(text.slice(0, text.search(termRegExp))).length;
  const lengthBeforeMatch = maxLength - termLength - 10;
  let visibleText = text;
  if (lengthBeforeMatch > 0 && matchStart > lengthBeforeMatch) {
    const matchEnd = matchStart + termLength;
    const isMatchCutOff = matchEnd - lengthBeforeMatch + 3 > maxLength;
    const start = isMatchCutOff ? matchStart - lengthBeforeMatch : lengthBeforeMatch;
    visibleText = `...${characters.slice(start).join('')}`;
  }
  const visibleCharacters = charactersOf(visibleText);
  const isTooLong = visibleCharacters.length > maxLength;
  return isTooLong ? `${visibleCharacters.slice(0, maxLength).join('')}...` : visibleText;
}

/** Splits HTML into characters. A character reference such as "&amp;" counts as one. */
const charactersOf = (markup: string) => markup.match(/&#?\w+;|[^]/g) ?? [];

/** Changes a search term so that all of its words have to be found. */
export function requireEveryWord(text: string): string {
  return text.trim().replace(/\s+/g, ' +');
}

/** Changes a heading such as "Club News" to "clubNews", to use it as an anchor. */
export function toAnchorText(value: unknown): string {
  return String(value)
    .replace(/[^a-z0-9]/i, '')
    .replace(/^\w|[A-Z]|\b\w/g, (letter, index: number) => {
      const isFirst = index === 0;
      return isFirst ? letter.toLowerCase() : letter.toUpperCase();
    })
    .replace(/\s+/g, '');
}

/** Escapes the last part of an address, which may contain spaces and special characters. */
export function siteMediaFile(address: string): string {
  const lastSlash = address.lastIndexOf('/');
  if (lastSlash < 0) return address;

  const directory = address.slice(0, lastSlash + 1);
  const fileName = address.slice(lastSlash + 1);
  return directory + encodeURIComponent(fileName);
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
export function uniqBy<Entry>(list: readonly Entry[], property: keyof Entry): Entry[] {
  const knownValues = new Set<unknown>();
  return list.filter((entry) => {
    const value = entry[property];
    const isNew = !knownValues.has(value);
    knownValues.add(value);
    return isNew;
  });
}

export function spaceBeforeSecondWord(text: string): string {
  return text.replace(/[A-Z]/g, (letter, index) => (index > 0 ? ` ${letter}` : letter));
}
