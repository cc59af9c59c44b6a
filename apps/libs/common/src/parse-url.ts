/** The parts of a web address, or undefined if the text isn't one. Older phones don't have `URL.canParse()`. */
export function parseUrl(text: string, base?: string): URL | undefined {
  try {
    return new URL(text, base);
  } catch {
    return undefined;
  }
}

/** Decodes a part of a web address. A text that isn't encoded correctly is returned unchanged. */
export function decodeUriSafely(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
