const texts = ['title', 'description', 'coachingPoints'];

/**
 * Takes the markup out of a list of exercises, as JSON, and puts blanks where words had grown together.
 * Undefined for what is no list.
 */
export function cleanRecords(json: string): string | undefined {
  let records: unknown;
  try {
    records = JSON.parse(json);
  } catch {
    return undefined;
  }
  return Array.isArray(records) ? JSON.stringify(records.map(cleaned)) : undefined;
}

function cleaned(record: unknown): unknown {
  if (typeof record !== 'object' || !record || Array.isArray(record)) return record;
  const fields = Object.entries(record).map(([name, value]: [string, unknown]) => [
    name,
    texts.includes(name) && typeof value === 'string' ? plainText(value) : value,
  ]);
  return Object.fromEntries(fields);
}

const plainText = (text: string) =>
  text
    .replace(/<[^>]*(>|$)|\r\n|\n|\r|&nbsp;/g, '')
    .replace(/([^\p{Lu}\s])(?=\p{Lu})/gu, '$1 ')
    .replace(/\s{2,}/g, ' ')
    .trimStart();
