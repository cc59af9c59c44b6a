/** Whether a text is the whole address of a page on the web. */
export function isWebAddress(text: string): boolean {
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol);
}

/** The address of a page as it is compared: records have it without a leading "/", links may have one. */
export function plainAddress(page: string): string {
  return page.length > 1 ? page.replace(/^\//, '') : page;
}
