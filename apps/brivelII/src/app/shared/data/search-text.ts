/** Replacements for letters that can't be split into a letter and an accent. */
const plain: Record<string, string> = {
  ł: 'l',
  ø: 'o',
  đ: 'd',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ı: 'i',
  ð: 'd',
  þ: 'th',
};

/**
 * Prepares a text for searching, in small letters and without accents and apostrophes. So people find "Women’s" with
 * "womens".
 */
export function normaliseForSearch(text: string): string {
  const small = text.toLowerCase();
  // Skip the slow part for plain English letters, which most texts consist of.
  if (isPlain(text)) return small.replaceAll("'", '');
  return small
    .normalize('NFD')
    .replace(/[\u0300-\u036f'’]/g, '')
    .replace(/[łøđßæœıðþ]/g, (letter) => plain[letter] ?? letter);
}

export function searchWordsOf(text: string): string[] {
  return normaliseForSearch(text).match(isPlain(text) ? /[a-z0-9]+/g : /[\p{L}\p{N}]+/gu) ?? [];
}

/**
 * Whether a word or number in the text begins with the search term. For example, "men" doesn't find "women", but "12"
 * finds "U12". Use `normaliseForSearch` for both texts first.
 */
export function hasWordBeginning(text: string, searched: string): boolean {
  const inSameWord = [/\p{L}/u, /\p{N}/u].find((kind) => kind.test(searched[0] ?? ''));
  if (!inSameWord) return text.includes(searched);
  let place = text.indexOf(searched);
  while (place > 0 && inSameWord.test(text[place - 1] ?? '')) {
    place = text.indexOf(searched, place + 1);
  }
  return place >= 0;
}

const isPlain = (text: string) => /^[\x20-\x7e]*$/.test(text);
