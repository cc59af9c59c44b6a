/** Replacements for letters that can't be split into a letter and an accent. */
const PLAIN_LETTERS: Record<string, string> = {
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
  const lowerCaseText = text.toLowerCase();
  // Most texts contain only English letters, and don't need the slow steps below.
  if (isPlainEnglish(text)) return lowerCaseText.replaceAll("'", '');

  return lowerCaseText
    .normalize('NFD')
    .replace(/[\u0300-\u036f'’]/g, '')
    .replace(/[łøđßæœıðþ]/g, (letter) => PLAIN_LETTERS[letter] ?? letter);
}

export function searchWordsOf(text: string): string[] {
  const wordPattern = isPlainEnglish(text) ? /[a-z0-9]+/g : /[\p{L}\p{N}]+/gu;
  return normaliseForSearch(text).match(wordPattern) ?? [];
}

/**
 * Whether a word or number in the text begins with the search term. For example, "men" doesn't find "women", but "12"
 * finds "U12". Use `normaliseForSearch` for both texts first.
 */
export function hasWordStartingWith(text: string, searchTerm: string): boolean {
  const firstCharacter = searchTerm[0] ?? '';
  const sameKind = [/\p{L}/u, /\p{N}/u].find((kind) => kind.test(firstCharacter));
  if (!sameKind) return text.includes(searchTerm);

  let index = text.indexOf(searchTerm);
  // Skip matches in the middle of a word or number.
  while (index > 0 && sameKind.test(text[index - 1] ?? '')) {
    index = text.indexOf(searchTerm, index + 1);
  }
  return index >= 0;
}

const isPlainEnglish = (text: string) => /^[\x20-\x7e]*$/.test(text);
