/** The parts of a web address; nothing for what is none. Phones of some years ago don't know `URL.canParse()`. */
export function parseUrl(text: string, base?: string): URL | undefined {
  try {
    return new URL(text, base);
  } catch {
    return undefined;
  }
}

/** What was escaped to be part of an address. A text that can't have been stays as it is. */
export function decodeUriSafely(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
