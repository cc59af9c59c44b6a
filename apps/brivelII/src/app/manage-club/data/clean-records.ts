const textFields = ['title', 'description', 'coachingPoints'];

/**
 * Removes the markup from a list of exercises (JSON), and adds missing spaces between words. Returns undefined if the
 * text isn't a list.
 */
export function cleanExercises(json: string): string | undefined {
  let exercises: unknown;
  try {
    exercises = JSON.parse(json);
  } catch {
    return undefined;
  }
  if (!Array.isArray(exercises)) return undefined;
  return JSON.stringify(exercises.map(cleanExercise));
}

function cleanExercise(exercise: unknown): unknown {
  const isRecord = typeof exercise === 'object' && !!exercise && !Array.isArray(exercise);
  if (!isRecord) return exercise;

  const fields = Object.entries(exercise).map(([name, value]: [string, unknown]) => {
    const isText = textFields.includes(name) && typeof value === 'string';
    return [name, isText ? removeMarkup(value) : value];
  });
  return Object.fromEntries(fields);
}

function removeMarkup(text: string): string {
  const textWithoutMarkup = text.replace(/<[^>]*(>|$)|\r\n|\n|\r|&nbsp;/g, '');
  // Without the line breaks, words stand together, such as "runBall".
  const separateWords = textWithoutMarkup.replace(/([^\p{Lu}\s])(?=\p{Lu})/gu, '$1 ');
  return separateWords.replace(/\s{2,}/g, ' ').trimStart();
}
