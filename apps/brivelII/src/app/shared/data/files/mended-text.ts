/** The characters of the encoding windows-1252, in the order of their byte values. */
const windows1252Letters = [
  ...new TextDecoder('windows-1252').decode(Uint8Array.from({ length: 256 }, (_, byte) => byte)),
];
const byteByLetter = new Map(windows1252Letters.map((letter, byte) => [letter, byte]));

/** Two characters that usually mean that UTF-8 was read as windows-1252. */
const wronglyDecodedLetters = /[\u00c2-\u00ef][\u0080-\u00bf\u0152-\u2122]/;

/** Repairs a text that another program read with the wrong encoding, such as "MÃ¼ller" instead of "Müller". */
export function repairEncoding(text: string): string {
  if (!wronglyDecodedLetters.test(text)) return text;

  const bytes = [...text].flatMap((letter) => byteByLetter.get(letter) ?? []);
  const hasOtherLetters = bytes.length < [...text].length;
  if (hasOtherLetters) return text;

  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(bytes));
  } catch {
    return text;
  }
}
