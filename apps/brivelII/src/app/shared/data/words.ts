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
export function foldText(text: string): string {
  const small = text.toLowerCase();
  // Most texts need none of this, and it is the dearest part.
  if (isPlain(text)) return small.replaceAll("'", '');
  return small
    .normalize('NFD')
    .replace(/[\u0300-\u036f'’]/g, '')
    .replace(/[łøđßæœıðþ]/g, (letter) => plain[letter] ?? letter);
}

export function wordsOf(text: string): string[] {
  return foldText(text).match(isPlain(text) ? /[a-z0-9]+/g : /[\p{L}\p{N}]+/gu) ?? [];
}

const isPlain = (text: string) => /^[\x20-\x7e]*$/.test(text);
