/** Letters that don't fall apart into a plain one and its accent. */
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

/** In small letters without accents and apostrophes, as a search compares texts: "Women’s" is found by "womens". */
export function normaliseForSearch(text: string): string {
  const small = text.toLowerCase();
  // Most texts need none of this, and it is the dearest part.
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
 * Whether a word or number in the text begins with what somebody looks for: "men" doesn't find "women", but "12" finds
 * "U12". Both texts have to be folded by `foldText`.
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
