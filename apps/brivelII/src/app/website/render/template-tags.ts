/**
 * The beginning of the placeholders, which stand for template tags until the page is finished. It is random, so that
 * nobody can insert a tag by typing its placeholder.
 */
const placeholderStart = `tag${crypto.randomUUID().replaceAll('-', '')}`;
const placeholderPattern = new RegExp(`${placeholderStart}n(\\d+)e`, 'g');
const insertedTags: string[] = [];

/**
 * Inserts code that the sites server runs for each visitor, such as "<% for (const item of newsJson) { %>". Use the
 * result like any text in a component's template, also in attributes. Never put text from people into `code`.
 */
export function templateTag(code: string): string {
  if (!insertedTags.includes(code)) {
    insertedTags.push(code);
  }
  const tagIndex = insertedTags.indexOf(code);
  return `${placeholderStart}n${tagIndex}e`;
}

/** The beginning of the address of every page. The sites server inserts it. */
export const dirRoute = templateTag('<%= dirRoute %>');

/** Includes a part that several pages share, such as "menu" or "team/fixtures/12". */
export function include(part: string): string {
  const isValidName = /^[\w-]+(\/[\w-]+)*$/.test(part);
  if (!isValidName) throw new Error(`"${part}" isn't a valid name for a part of the website`);
  return templateTag(`<%- include(viewPath + 'partials/${part}.ejs' ) %>`);
}

/**
 * Converts the HTML of a page into the template for the sites server. If people have typed something that looks like a
 * tag, it is escaped, so that the server doesn't run it.
 */
export function toServerTemplate(html: string): string {
  const escapedHtml = html.replaceAll('<%', '&lt;%').replaceAll('%>', '%&gt;');
  return escapedHtml.replace(
    placeholderPattern,
    (_, tagIndex: string) => insertedTags[Number(tagIndex)] ?? '',
  );
}
