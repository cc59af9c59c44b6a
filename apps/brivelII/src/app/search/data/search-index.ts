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
const WHOLE_WORD_SCORES: FieldScores = { title: 120, body: 50, body2: 30 };
const WORD_START_SCORES: FieldScores = { title: 110, body: 40, body2: 20 };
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

/** The documents that contain a word, by their index, with their score for this word. */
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
  /**
   * The positions of each word. A position is a single number for a document and a field, which saves memory: the index
   * of the document times three, plus the index of the field.
   */
  private readonly positionsByWord = new Map<string, number[]>();
  /** The content of `positionsByWord` as a list, which a search can go through more quickly. */
  private wordList?: [word: string, positions: number[]][];

  get size(): number {
    return this.refs.length;
  }

  add(document: SearchDocument): void {
    const documentIndex = this.refs.length;
    this.refs.push(document.repoId);
    FIELDS.forEach((field, fieldIndex) => {
      const position = documentIndex * FIELDS.length + fieldIndex;
      const words = new Set(searchWordsOf(document[field]));
      words.forEach((word) => this.addPosition(word, position));
    });
    this.wordList = undefined;
  }

  private addPosition(word: string, position: number): void {
    const positions = this.positionsByWord.get(word);
    if (positions) {
      positions.push(position);
    } else {
      this.positionsByWord.set(word, [position]);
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
    const scores: DocumentScores = new Map();
    this.wordList ??= [...this.positionsByWord];
    for (const [indexedWord, positions] of this.wordList) {
      const fieldScores = scoreIndexedWord(indexedWord);
      if (!fieldScores) continue;

      for (const position of positions) {
        const field = FIELDS[position % FIELDS.length] as Field;
        if (onlyField && field !== onlyField) continue;

        const documentIndex = Math.floor(position / FIELDS.length);
        const previousScore = scores.get(documentIndex) ?? 0;
        scores.set(documentIndex, Math.max(previousScore, fieldScores[field]));
      }
    }
    return scores;
  }

  private rankDocuments(scoredWords: ScoredWord[]): Match[] {
    const requiredWords = scoredWords.filter(({ isRequired }) => isRequired);
    const hasRequiredWords = (documentIndex: number) =>
      requiredWords.every(({ scores }) => scores.has(documentIndex));
    const totalScore = (documentIndex: number) =>
      scoredWords.reduce((total, { scores }) => total + (scores.get(documentIndex) ?? 0), 0);

    // All results contain the first required word, so only look at the documents with this word.
    const [wordToLookFor] = requiredWords;
    const wordsToLookFor = wordToLookFor ? [wordToLookFor] : scoredWords;
    const candidates = new Set(wordsToLookFor.flatMap(({ scores }) => [...scores.keys()]));
    return [...candidates]
      .filter(hasRequiredWords)
      .sort((one, other) => one - other)
      .map((documentIndex) => ({
        ref: this.refs[documentIndex] as string,
        score: totalScore(documentIndex),
      }))
      .sort((one, other) => other.score - one.score);
  }
}

/** Reads a part of a query between two spaces, such as "+ann", "*lee*" or "title:cup". */
function parseQueryPart(part: string): QueryWord[] {
  const withoutSign = part.startsWith(REQUIRED_SIGN) ? part.slice(1) : part;
  const colonIndex = withoutSign.indexOf(':');
  const field = colonIndex < 0 ? undefined : parseField(withoutSign.slice(0, colonIndex));
  const text = withoutSign.slice(colonIndex + 1);
  const words = searchWordsOf(text);
  // A text such as "Adébáyò-Fairweather" consists of two words. A document must contain both.
  const isRequired = part.startsWith(REQUIRED_SIGN) || words.length > 1;
  return words.map((word, index) => {
    const isFirst = index === 0;
    const isLast = index === words.length - 1;
    return {
      word,
      field,
      isRequired,
      allowsLettersBefore: isFirst && text.startsWith(ANY_LETTERS),
      allowsLettersAfter: isLast && text.endsWith(ANY_LETTERS),
    };
  });
}

function parseField(name: string): Field {
  const field = FIELDS.find((knownField) => knownField === name);
  if (!field) throw new QueryError(`Nothing has a ${name}`);
  return field;
}

function scoreWord(indexedWord: string, queryWord: QueryWord): FieldScores | undefined {
  const { word } = queryWord;
  if (!indexedWord.includes(word)) return undefined;

  const isAtStart = indexedWord.startsWith(word);
  const isAtEnd = indexedWord.endsWith(word);
  if (!isAtStart && !queryWord.allowsLettersBefore) return undefined;
  if (!isAtEnd && !queryWord.allowsLettersAfter) return undefined;
  if (indexedWord === word) return WHOLE_WORD_SCORES;
  return isAtStart ? WORD_START_SCORES : INSIDE_WORD_SCORES;
}

function scoreSimilarWord(indexedWord: string, word: string): FieldScores | undefined {
  if (indexedWord === word) return WHOLE_WORD_SCORES;
  if (indexedWord.startsWith(word)) return WORD_START_SCORES;
  if (word.length < MIN_CORRECTED_LENGTH) return undefined;
  return beginsWithMisspelt(indexedWord, word) ? SIMILAR_WORD_SCORES : undefined;
}

/** Whether the indexed word begins with the searched one. One letter may be wrong, missing, additional or swapped. */
function beginsWithMisspelt(indexedWord: string, searchedWord: string): boolean {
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
