const textFields = ['title', 'description', 'coachingPoints'];

/**
 * Removes the markup from a list of exercises (JSON), and adds missing spaces between words. Returns undefined if the
 * text isn't a list.
 */
export function cleanExercises(json: string): string | undefined {
  let records: unknown;
  try {
    records = JSON.parse(json);
  } catch {
    return undefined;
  }
  return Array.isArray(records) ? JSON.stringify(records.map(cleanExercise)) : undefined;
}

function cleanExercise(record: unknown): unknown {
  if (typeof record !== 'object' || !record || Array.isArray(record)) return record;
  const fields = Object.entries(record).map(([name, value]: [string, unknown]) => [
    name,
    textFields.includes(name) && typeof value === 'string' ? removeMarkup(value) : value,
  ]);
  return Object.fromEntries(fields);
}

const removeMarkup = (text: string) =>
  text
    .replace(/<[^>]*(>|$)|\r\n|\n|\r|&nbsp;/g, '')
    .replace(/([^\p{Lu}\s])(?=\p{Lu})/gu, '$1 ')
    .replace(/\s{2,}/g, ' ')
    .trimStart();
