/** Stands for the templates' own tags until a page is whole. Nobody can type it: each run of the app has another. */
const sign = `tag${crypto.randomUUID().replaceAll('-', '')}`;
const marks = new RegExp(`${sign}n(\\d+)e`, 'g');
const tags: string[] = [];

/**
 * What the sites server runs when it serves the page, such as "<% for (const item of newsJson) { %>". A render component
 * writes it like any text, also within an attribute; all other text of the page stays text. Never put into `code` what
 * people wrote.
 */
export function templateTag(code: string): string {
  if (!tags.includes(code)) {
    tags.push(code);
  }
  return `${sign}n${tags.indexOf(code)}e`;
}

/** Goes before the address of each page of the site. */
export const dirRoute = templateTag('<%= dirRoute %>');

/** Puts in a part that several pages share: "menu", "team/fixtures/12". */
export function include(part: string): string {
  if (!/^[\w-]+(\/[\w-]+)*$/.test(part)) throw new Error(`${part} is no name for a part of the site`);
  return templateTag(`<%- include(viewPath + 'partials/${part}.ejs' ) %>`);
}

/** The finished template. Whatever else looks like a tag came from people, and is shown as they wrote it. */
export function asTemplate(markup: string): string {
  return markup
    .replaceAll('<%', '&lt;%')
    .replaceAll('%>', '%&gt;')
    .replace(marks, (_, place: string) => tags[Number(place)] ?? '');
}
