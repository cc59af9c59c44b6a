/** A random placeholder for template tags. Nobody can type it, because it is different each time the app starts. */
const sign = `tag${crypto.randomUUID().replaceAll('-', '')}`;
const marks = new RegExp(`${sign}n(\\d+)e`, 'g');
const tags: string[] = [];

/**
 * Inserts code that the sites server runs for each visitor, such as "<% for (const item of newsJson) { %>". It can be
 * used like any text in a template, also in attributes. All other text stays text. Never put text from people into
 * `code`.
 */
export function templateTag(code: string): string {
  if (!tags.includes(code)) {
    tags.push(code);
  }
  return `${sign}n${tags.indexOf(code)}e`;
}

/** The beginning of the address of every page. */
export const dirRoute = templateTag('<%= dirRoute %>');

/** Includes a part that several pages share, such as "menu" or "team/fixtures/12". */
export function include(part: string): string {
  if (!/^[\w-]+(\/[\w-]+)*$/.test(part)) throw new Error(`${part} is no name for a part of the site`);
  return templateTag(`<%- include(viewPath + 'partials/${part}.ejs' ) %>`);
}

/**
 * Converts the HTML into the finished template. Any other text that looks like a tag was typed by people, so it is
 * escaped.
 */
export function asTemplate(markup: string): string {
  return markup
    .replaceAll('<%', '&lt;%')
    .replaceAll('%>', '%&gt;')
    .replace(marks, (_, place: string) => tags[Number(place)] ?? '');
}
