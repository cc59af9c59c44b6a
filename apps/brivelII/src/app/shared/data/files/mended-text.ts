/** The letters of an older program's files, by their bytes. */
const letters = [
  ...new TextDecoder('windows-1252').decode(Uint8Array.from({ length: 256 }, (_, byte) => byte)),
];
const byteOf = new Map(letters.map((letter, byte) => [letter, byte]));

/** What begins a letter of two or three bytes, and then one that can only follow it. */
const broken = /[\u00c2-\u00ef][\u0080-\u00bf\u0152-\u2122]/;

/** "MÃ¼ller" is "Müller" whose bytes another program took for letters. */
export function mended(text: string): string {
  if (!broken.test(text)) return text;
  const bytes = [...text].map((letter) => byteOf.get(letter) ?? -1);
  if (bytes.includes(-1)) return text;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(bytes));
  } catch {
    return text;
  }
}
