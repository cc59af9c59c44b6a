import { searchWordsOf } from '@app/shared/data/search-text';
import { commonWords, fillWords, synonyms } from './synonyms';

/** Endings of English and Spanish words, with the longest first. */
const ENDINGS = [
  ...['amientos', 'imientos', 'amiento', 'imiento', 'aciones', 'ations', 'iciones'],
  ...[
    'acion',
    'ation',
    'icion',
    'iendo',
    'ments',
    'ando',
    'ados',
    'adas',
    'idos',
    'idas',
    'amos',
    'emos',
    'ment',
  ],
  ...['ings', 'ado', 'ada', 'ido', 'ida', 'ing', 'ers', 'ed', 'er', 'es', 'ar', 'ir', 'os', 'as', 'an', 'en'],
  ...['s', 'e', 'a', 'o'],
];
const MIN_STEM_LENGTH = 3;
/** The number of words in the longest synonym, such as "cerrar la sesión". */
const MAX_SYNONYM_WORDS = 4;

/** Shortens a word to the part that it has in common with its other forms: "cancelled" and "cancelar" become "cancel". */
function toStem(word: string): string {
  const ending = ENDINGS.find((one) => word.endsWith(one) && word.length - one.length >= MIN_STEM_LENGTH);
  const stem = ending ? word.slice(0, -ending.length) : word;
  return stem.replace(/y$/, 'i').replace(/(.)\1$/, '$1');
}

const ignoredWords = new Set(searchWordsOf(commonWords));
const ignoredInSynonyms = new Set(searchWordsOf(fillWords));

/** Leaves out the words that may stand anywhere, unless there are no others. */
function withoutFillWords(words: string[]): string[] {
  const otherWords = words.filter((word) => !ignoredInSynonyms.has(word));
  return otherWords.length ? otherWords : words;
}

/** The meaning of each synonym. Each line of synonyms has one, which is written as "=" and the number of the line. */
const meanings = new Map<string, string>();
for (const [index, line] of synonyms.trim().split('\n').entries()) {
  for (const synonym of line.split(',')) {
    meanings.set(withoutFillWords(searchWordsOf(synonym)).join(' '), `=${index}`);
  }
}
const meaningsOfStems = new Map(
  Array.from(meanings)
    .filter(([synonym]) => !synonym.includes(' '))
    .map(([synonym, meaning]) => [toStem(synonym), meaning]),
);

/** All single words that have synonyms. */
export const wordsWithSynonyms: readonly string[] = [...meanings.keys()].filter(
  (word) => !word.includes(' '),
);

/** The first words of all synonyms with several words. */
const firstWordsOfPhrases = new Set(
  [...meanings.keys()].flatMap((synonym) => (synonym.includes(' ') ? synonym.split(' ').slice(0, 1) : [])),
);

/** Returns what a word stands for. This is the same for all its forms and synonyms. */
export function meaningOf(word: string): string {
  const stem = toStem(word);
  return meanings.get(word) ?? meanings.get(stem) ?? meaningsOfStems.get(stem) ?? stem;
}

/** A word of a text, or several words with a common meaning, such as "log out". */
export interface TextPart {
  word: string;
  /** Only set if the part consists of several words. */
  meaning?: string;
}

/** The parts of a text that say what it is about, and its common words, such as "my" and "is". */
export interface SearchText {
  /** All words of the text, without capitals, accents and signs. */
  plainText: string;
  parts: TextPart[];
  commonWords: ReadonlySet<string>;
}

/** Splits a text into its parts. Leaves out common words, unless the text has no others. */
export function readSearchText(text: string): SearchText {
  const allWords = searchWordsOf(text);
  const words = withoutFillWords(allWords);
  const parts: TextPart[] = [];
  let index = 0;
  while (index < words.length) {
    const phrase = findPhrase(words, index);
    parts.push(phrase ?? { word: words[index] as string });
    index += phrase ? phrase.word.split(' ').length : 1;
  }
  const importantParts = parts.filter(({ word, meaning }) => meaning || !ignoredWords.has(word));
  return {
    plainText: allWords.join(' '),
    parts: importantParts.length ? importantParts : parts,
    commonWords: new Set(words.filter((word) => ignoredWords.has(word))),
  };
}

/** Returns the longest synonym with several words that begins at this word. */
function findPhrase(words: readonly string[], index: number): Required<TextPart> | undefined {
  if (!firstWordsOfPhrases.has(words[index] ?? '')) return undefined;

  for (let count = MAX_SYNONYM_WORDS; count > 1; count--) {
    const word = words.slice(index, index + count).join(' ');
    const meaning = word.includes(' ') && meanings.get(word);
    if (meaning) return { word, meaning };
  }
  return undefined;
}
