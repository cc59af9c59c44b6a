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

/** In small letters without accents. An apostrophe doesn't part a word: "Women's" is found by "womens". */
export function wordsOf(text: string): string[] {
  // Most texts need none of this, and it is the dearest part.
  const isPlain = /^[\x20-\x7e]*$/.test(text);
  const small = text.toLowerCase();
  const letters = isPlain
    ? small.replaceAll("'", '')
    : small
        .normalize('NFD')
        .replace(/[\u0300-\u036f'’]/g, '')
        .replace(/[łøđßæœıðþ]/g, (letter) => plain[letter] ?? letter);
  return letters.match(isPlain ? /[a-z0-9]+/g : /[\p{L}\p{N}]+/gu) ?? [];
}
