/** The characters of the encoding windows-1252, in the order of their byte values. */
const letters = [
  ...new TextDecoder('windows-1252').decode(Uint8Array.from({ length: 256 }, (_, byte) => byte)),
];
const byteOf = new Map(letters.map((letter, byte) => [letter, byte]));

/** Two characters that usually mean that UTF-8 was read as windows-1252. */
const broken = /[\u00c2-\u00ef][\u0080-\u00bf\u0152-\u2122]/;

/** Repairs a text that another program read with the wrong encoding, such as "MÃ¼ller" instead of "Müller". */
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
