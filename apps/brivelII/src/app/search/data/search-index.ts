import { searchWordsOf } from '@app/shared/data/search-text';

/** Something that people can search for. Words in the `title` count most, followed by those in `body` and `body2`. */
export interface SearchDocument {
  repoId: string;
  title: string;
  body: string;
  body2: string;
}

export interface Match {
  ref: string;
  score: number;
}

const FIELDS = ['title', 'body', 'body2'] as const;
type Field = (typeof FIELDS)[number];

/** How much a matching word counts in each field. */
type FieldScores = Record<Field, number>;
/** The score of a whole word in a title, such as a member's name. */
export const WHOLE_TITLE_WORD_SCORE = 120;
/** The score of the beginning of such a word. */
export const TITLE_WORD_START_SCORE = 110;
const WHOLE_WORD_SCORES: FieldScores = { title: WHOLE_TITLE_WORD_SCORE, body: 50, body2: 30 };
const WORD_START_SCORES: FieldScores = { title: TITLE_WORD_START_SCORE, body: 40, body2: 20 };
const INSIDE_WORD_SCORES: FieldScores = { title: 22, body: 8, body2: 4 };
const SIMILAR_WORD_SCORES: FieldScores = { title: 11, body: 4, body2: 2 };
/** Shorter words are never corrected, because they are similar to too many other words. */
const MIN_CORRECTED_LENGTH = 4;

/** In a query, a word with this sign before it has to be in the document. */
export const REQUIRED_SIGN = '+';
/** In a query, this sign before or after a word stands for any letters. */
export const ANY_LETTERS = '*';

/** Thrown for an invalid query. An example is "colour:red", which would search a field "colour". */
export class QueryError extends Error {}

interface QueryWord {
  word: string;
  isRequired: boolean;
  /** Whether the word may also be the end of a longer word. */
  allowsLettersBefore: boolean;
  /** Whether the word may also be the beginning of a longer word. */
  allowsLettersAfter: boolean;
  /** The only field to search. By default, all fields are searched. */
  field?: Field;
}

/** The scores of the documents that contain a word, by the index of the document. */
type DocumentScores = Map<number, number>;

interface ScoredWord {
  isRequired: boolean;
  scores: DocumentScores;
}

/**
 * A full-text index for some thousand short documents. It stores each word only once, so that a search is fast enough
 * for each keystroke. Accents and capitals are ignored.
 */
export class SearchIndex {
  private readonly refs: string[] = [];
  /** For each field, the indexes of the documents that contain a word. */
  private readonly documentsByWord: Record<Field, Map<string, number[]>> = {
    title: new Map(),
    body: new Map(),
    body2: new Map(),
  };

  get size(): number {
    return this.refs.length;
  }

  add(document: SearchDocument): void {
    const documentIndex = this.refs.length;
    this.refs.push(document.repoId);
    for (const field of FIELDS) {
      const words = new Set(searchWordsOf(document[field]));
      words.forEach((word) => this.addWord(word, field, documentIndex));
    }
  }

  private addWord(word: string, field: Field, documentIndex: number): void {
    const documentIndexes = this.documentsByWord[field].get(word);
    if (documentIndexes) {
      documentIndexes.push(documentIndex);
    } else {
      this.documentsByWord[field].set(word, [documentIndex]);
    }
  }

  /**
   * Returns the documents that match, with the best ones first. They must contain all words with a "+". If no word has
   * one, a single match is enough. A "*" before or after a word stands for any letters.
   */
  search(query: string): Match[] {
    const queryWords = query.split(/\s+/).flatMap(parseQueryPart);
    const scoredWords = queryWords.map((queryWord) => ({
      isRequired: queryWord.isRequired,
      scores: this.scoreDocuments((indexedWord) => scoreWord(indexedWord, queryWord), queryWord.field),
    }));
    return this.rankDocuments(scoredWords);
  }

  /**
   * Finds documents with similar words. A word may be incomplete and have one mistake: a wrong, missing, additional or
   * swapped letter.
   */
  searchSimilarWords(text: string): Match[] {
    const scoredWords = searchWordsOf(text).map((word) => ({
      isRequired: true,
      scores: this.scoreDocuments((indexedWord) => scoreSimilarWord(indexedWord, word)),
    }));
    return this.rankDocuments(scoredWords);
  }

  /**
   * Calculates the scores of all documents for one word of a query. `scoreIndexedWord` returns undefined for words that
   * don't match. If a document contains several matching words, the best one counts.
   */
  private scoreDocuments(
    scoreIndexedWord: (indexedWord: string) => FieldScores | undefined,
    onlyField?: Field,
  ): DocumentScores {
    const documentScores: DocumentScores = new Map();
    const searchedFields = onlyField ? [onlyField] : FIELDS;
    for (const field of searchedFields) {
      for (const [indexedWord, documentIndexes] of this.documentsByWord[field]) {
        const fieldScores = scoreIndexedWord(indexedWord);
        if (!fieldScores) continue;

        for (const documentIndex of documentIndexes) {
          const previousScore = documentScores.get(documentIndex) ?? 0;
          documentScores.set(documentIndex, Math.max(previousScore, fieldScores[field]));
        }
      }
    }
    return documentScores;
  }

  private rankDocuments(scoredWords: ScoredWord[]): Match[] {
    const matches = findMatchingDocuments(scoredWords).map((documentIndex) => ({
      ref: this.refs[documentIndex] as string,
      score: totalScore(documentIndex, scoredWords),
    }));
    return matches.sort((one, other) => other.score - one.score);
  }
}

/** Returns the indexes of the documents that contain all required words. */
function findMatchingDocuments(scoredWords: ScoredWord[]): number[] {
  const documentIndexes = new Set(scoredWords.flatMap(({ scores }) => [...scores.keys()]));
  const requiredWords = scoredWords.filter(({ isRequired }) => isRequired);
  return [...documentIndexes]
    .filter((documentIndex) => requiredWords.every(({ scores }) => scores.has(documentIndex)))
    .sort((one, other) => one - other);
}

function totalScore(documentIndex: number, scoredWords: ScoredWord[]): number {
  return scoredWords.reduce((total, { scores }) => total + (scores.get(documentIndex) ?? 0), 0);
}

/** Reads a part of a query between two spaces, such as "+ann", "*lee*" or "title:cup". */
function parseQueryPart(part: string): QueryWord[] {
  const hasRequiredSign = part.startsWith(REQUIRED_SIGN);
  const { field, text } = parseFieldName(hasRequiredSign ? part.slice(1) : part);
  const words = searchWordsOf(text);
  return words.map((word, index) => {
    const isFirst = index === 0;
    const isLast = index === words.length - 1;
    return {
      word,
      field,
      // A text such as "Adébáyò-Fairweather" consists of two words. A document must contain both.
      isRequired: hasRequiredSign || words.length > 1,
      allowsLettersBefore: isFirst && text.startsWith(ANY_LETTERS),
      allowsLettersAfter: isLast && text.endsWith(ANY_LETTERS),
    };
  });
}

/** Reads the name of a field before a colon, as in "title:cup". */
function parseFieldName(textWithField: string): { field?: Field; text: string } {
  const colonIndex = textWithField.indexOf(':');
  if (colonIndex < 0) return { text: textWithField };

  const fieldName = textWithField.slice(0, colonIndex);
  const field = FIELDS.find((name) => name === fieldName);
  if (!field) throw new QueryError(`Nothing has a ${fieldName}`);
  return { field, text: textWithField.slice(colonIndex + 1) };
}

function scoreWord(indexedWord: string, queryWord: QueryWord): FieldScores | undefined {
  const { word, allowsLettersBefore, allowsLettersAfter } = queryWord;
  if (indexedWord === word) return WHOLE_WORD_SCORES;
  if (allowsLettersAfter && indexedWord.startsWith(word)) return WORD_START_SCORES;
  if (allowsLettersBefore && indexedWord.endsWith(word)) return INSIDE_WORD_SCORES;

  const isAllowedInside = allowsLettersBefore && allowsLettersAfter;
  return isAllowedInside && indexedWord.includes(word) ? INSIDE_WORD_SCORES : undefined;
}

function scoreSimilarWord(indexedWord: string, word: string): FieldScores | undefined {
  if (indexedWord === word) return WHOLE_WORD_SCORES;
  if (indexedWord.startsWith(word)) return WORD_START_SCORES;
  if (word.length < MIN_CORRECTED_LENGTH) return undefined;
  return matchesDespiteTypingError(indexedWord, word) ? SIMILAR_WORD_SCORES : undefined;
}

/** Whether the indexed word begins with the searched one. One letter may be wrong, missing, additional or swapped. */
function matchesDespiteTypingError(indexedWord: string, searchedWord: string): boolean {
  let mistakeIndex = 0;
  while (mistakeIndex < searchedWord.length && indexedWord[mistakeIndex] === searchedWord[mistakeIndex]) {
    mistakeIndex++;
  }
  const rest = searchedWord.slice(mistakeIndex);
  const restWithoutMistake = rest.slice(1);
  const isLetterWrong = indexedWord.startsWith(restWithoutMistake, mistakeIndex + 1);
  const isLetterMissing = indexedWord.startsWith(rest, mistakeIndex + 1);
  const isLetterAdditional = indexedWord.startsWith(restWithoutMistake, mistakeIndex);
  if (isLetterWrong || isLetterMissing || isLetterAdditional) return true;

  const restWithSwappedLetters = rest.charAt(1) + rest.charAt(0) + rest.slice(2);
  return indexedWord.startsWith(restWithSwappedLetters, mistakeIndex);
}
