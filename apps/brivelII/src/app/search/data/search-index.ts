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
/** The scores if a whole word in `title`, `body` or `body2` matches. */
const WHOLE_WORD_SCORES = [120, 50, 30];
const WORD_START_SCORES = [110, 40, 20];
const INSIDE_WORD_FACTOR = 0.2;
const SIMILAR_WORD_FACTOR = 0.1;
/** Shorter words are never corrected, because they are similar to too many other words. */
const MIN_CORRECTED_LENGTH = 4;

/** Thrown for an invalid query. An example is "colour:red", which would search a field "colour". */
export class QueryError extends Error {}

/** A word of a query. With `openStart`, other letters may come before the word, and with `openEnd` after it. */
interface QueryWord {
  word: string;
  required: boolean;
  openStart: boolean;
  openEnd: boolean;
  field?: number;
}

/**
 * A full-text index for some thousand short documents. It stores each word only once, so that a search is fast enough
 * for each keystroke. Accents and capitals are ignored.
 */
export class SearchIndex {
  private readonly refs: string[] = [];
  /** The positions of each word. A position is the index of the document times three, plus the index of the field. */
  private readonly positionsByWord = new Map<string, number[]>();
  private words?: [string, number[]][];

  get size(): number {
    return this.refs.length;
  }

  add(document: SearchDocument): void {
    const number = this.refs.push(document.repoId) - 1;
    FIELDS.forEach((name, field) => {
      const place = number * FIELDS.length + field;
      for (const word of searchWordsOf(document[name])) {
        const places = this.positionsByWord.get(word);
        if (!places) {
          this.positionsByWord.set(word, [place]);
        } else if (places[places.length - 1] !== place) {
          places.push(place);
        }
      }
    });
    this.words = undefined;
  }

  /**
   * Returns the documents that match, with the best ones first. They must contain all words with a "+". If no word has
   * one, a single match is enough. A "*" before or after a word stands for any letters.
   */
  search(query: string): Match[] {
    const terms = query.split(/\s+/).flatMap(parseQueryPart);
    return this.rankDocuments(
      terms.map((term) => ({ required: term.required, scores: this.scoresFor(term) })),
      terms.some(({ required }) => !required) && !terms.some(({ required }) => required),
    );
  }

  /**
   * Finds documents with similar words. A word may be incomplete and have one mistake: a wrong, missing, additional or
   * swapped letter.
   */
  searchSimilarWords(text: string): Match[] {
    return this.rankDocuments(
      searchWordsOf(text).map((word) => ({ required: true, scores: this.scoresForSimilarWords(word) })),
      false,
    );
  }

  private scoresFor({ word, openStart, openEnd, field }: QueryWord): Map<number, number> {
    const scores = new Map<number, number>();
    for (const [known, places] of this.vocabulary()) {
      const at = known.indexOf(word);
      if (at < 0 || (at > 0 && !openStart)) continue;
      const whole = known.length === word.length;
      const ends = at + word.length === known.length || known.endsWith(word);
      if (!openEnd && !ends) continue;
      const weights = whole ? WHOLE_WORD_SCORES : WORD_START_SCORES;
      this.raiseScores(scores, places, weights, at === 0 ? 1 : INSIDE_WORD_FACTOR, field);
    }
    return scores;
  }

  private scoresForSimilarWords(word: string): Map<number, number> {
    const scores = new Map<number, number>();
    for (const [known, places] of this.vocabulary()) {
      if (known === word) {
        this.raiseScores(scores, places, WHOLE_WORD_SCORES, 1);
      } else if (known.startsWith(word)) {
        this.raiseScores(scores, places, WORD_START_SCORES, 1);
      } else if (word.length >= MIN_CORRECTED_LENGTH && beginsWithSimilarWord(known, word)) {
        this.raiseScores(scores, places, WORD_START_SCORES, SIMILAR_WORD_FACTOR);
      }
    }
    return scores;
  }

  private raiseScores(
    scores: Map<number, number>,
    places: number[],
    weights: number[],
    share: number,
    only?: number,
  ): void {
    for (const place of places) {
      const field = place % FIELDS.length;
      if (only !== undefined && only !== field) continue;
      const document = (place - field) / FIELDS.length;
      const score = (weights[field] ?? 0) * share;
      if (score > (scores.get(document) ?? 0)) {
        scores.set(document, score);
      }
    }
  }

  private rankDocuments(terms: { required: boolean; scores: Map<number, number> }[], any: boolean): Match[] {
    if (!terms.length) return [];

    const needed = any ? [] : terms.filter(({ required }) => required);
    const smallest = needed.reduce<Map<number, number> | undefined>(
      (least, { scores }) => (!least || scores.size < least.size ? scores : least),
      undefined,
    );
    const candidates = smallest?.keys() ?? new Set(terms.flatMap(({ scores }) => [...scores.keys()]));
    const matches: (Match & { at: number })[] = [];
    for (const at of candidates) {
      if (needed.some(({ scores }) => !scores.has(at))) continue;
      const score = terms.reduce((sum, { scores }) => sum + (scores.get(at) ?? 0), 0);
      matches.push({ ref: this.refs[at] as string, score, at });
    }
    return matches
      .sort((one, other) => other.score - one.score || one.at - other.at)
      .map(({ ref, score }) => ({ ref, score }));
  }

  private vocabulary(): [string, number[]][] {
    return (this.words ??= [...this.positionsByWord]);
  }
}

function parseQueryPart(part: string): QueryWord[] {
  const [, sign, name, text = ''] = /^(\+?)(?:([^:]*):)?(.*)$/s.exec(part) ?? [];
  const field = name === undefined ? undefined : FIELDS.findIndex((known) => known === name);
  if (field === -1) throw new QueryError(`Nothing has a ${name}`);
  const words = searchWordsOf(text);
  return words.map((word, at) => ({
    word,
    field,
    // A text such as "Adébáyò-Fairweather" consists of two words. A document must contain both.
    required: sign === '+' || words.length > 1,
    openStart: at === 0 && text.startsWith('*'),
    openEnd: at === words.length - 1 && text.endsWith('*'),
  }));
}

/** Whether the indexed word begins with the searched one. One letter may be wrong, missing, additional or swapped. */
function beginsWithSimilarWord(known: string, word: string): boolean {
  let at = 0;
  while (at < word.length && known[at] === word[at]) {
    at++;
  }
  const left = word.slice(at + 1);
  return (
    known.startsWith(left, at + 1) ||
    known.startsWith(word.slice(at), at + 1) ||
    known.startsWith(left, at) ||
    (known[at] === word[at + 1] && known[at + 1] === word[at] && known.startsWith(word.slice(at + 2), at + 2))
  );
}
