import { meaningOf, readSearchText, type SearchText, type TextPart, wordsWithSynonyms } from './word-forms';

export interface TaskDocument {
  ref: string;
  title: string;
  /** What people may type, with commas between the phrases. */
  words: string;
  text: string;
  /** Less than 1 for something that should stand behind others, such as what only an administrator can do. */
  weight?: number;
}

export interface TaskMatch {
  ref: string;
  score: number;
  /** Whether the text contains only whole words without mistakes. */
  isExact: boolean;
  /** False if the task has so little in common with the text that people probably want something else. */
  fitsWell: boolean;
}

interface IndexedTask {
  ref: string;
  weight: number;
  /** The title, followed by each phrase. */
  phrases: Phrase[];
}

interface Phrase {
  /** The words of the phrase, without capitals, accents and signs. */
  text: string;
  meanings: ReadonlySet<string>;
  /** Words such as "my" and "is". They decide between phrases that otherwise mean the same. */
  commonWords: ReadonlySet<string>;
}

/** A part of the searched text with the meanings that it may have, and how certain each of them is. */
interface SearchedPart {
  certainties: ReadonlyMap<string, number>;
  isExact: boolean;
}

const TITLE_VALUE = 1;
const WORDS_VALUE = 0.9;
const TEXT_VALUE = 0.35;

const COMPLETED_WORD_CERTAINTY = 0.8;
/** Two or three letters are mostly the beginning of a title, even if they are also a word, such as "set". */
const FIRST_LETTERS_CERTAINTY = 1.1;
const CORRECTED_WORD_CERTAINTY = 0.7;
/** Shorter words are never corrected, because they are similar to too many other words. */
const MIN_CORRECTED_LENGTH = 5;
const MIN_LENGTH_FOR_TWO_MISTAKES = 8;
const MIN_COMPLETED_LENGTH = 2;
/**
 * A shorter beginning of a word only finds titles with such a word. Otherwise, "ana" would find all synonyms of "añadir".
 */
const MIN_LENGTH_FOR_SYNONYMS = 4;
/** Stands before a word of a title that has to be there itself, and not a synonym. */
const LITERAL_SIGN = '"';

/** A task must contain at least this part of the searched text. Rare words count more than frequent ones. */
const MIN_COVERAGE = 0.25;
/** Tasks are left out if the best one fits much better. */
const MIN_SHARE_OF_BEST = 0.6;
/** With a lower score, a task is only a guess. The highest possible score is 1 + `PHRASE_VALUE` + `SAME_TEXT_VALUE`. */
const MIN_SCORE_TO_FIT_WELL = 0.95;
/**
 * A word that no task contains counts like one that occurs in this number of tasks. It says a lot about what somebody is
 * looking for, although the app doesn't know it.
 */
const UNKNOWN_WORD_FREQUENCY = 3;
/** How much it counts if one of the task's phrases is similar to the whole text. */
const PHRASE_VALUE = 0.6;
/** How much it counts if one of the task's phrases is written exactly like the whole text. */
const SAME_TEXT_VALUE = 0.1;
/** How much a common word counts when phrases are compared. All other words count at least twice as much. */
const COMMON_WORD_RARITY = 0.35;

/**
 * Finds what people want to do by their own words. It knows synonyms and other forms of words, and accepts typing errors.
 * In contrast to `SearchIndex`, a result doesn't need to contain all words, and the best one comes first.
 */
export class TaskIndex {
  private readonly tasks: IndexedTask[] = [];
  /** For each meaning, the tasks in which it occurs, and how much it counts there. */
  private readonly valuesByMeaning = new Map<string, Map<number, number>>();
  /** All words of the tasks and their synonyms, with their meanings. */
  private readonly knownWords = new Map(wordsWithSynonyms.map((word) => [word, meaningOf(word)]));

  /** `names` are words from the names of members. */
  constructor(private readonly names: ReadonlySet<string> = new Set()) {}

  add({ ref, title, words, text, weight = 1 }: TaskDocument): void {
    const phrases = [title, ...words.split(',')].map((phrase) => this.readPhrase(phrase));
    const index = this.tasks.push({ ref, weight, phrases }) - 1;
    const [titlePhrase, ...otherPhrases] = phrases;
    this.addMeanings(index, this.readPhrase(text).meanings, TEXT_VALUE);
    this.addMeanings(index, new Set(otherPhrases.flatMap(({ meanings }) => [...meanings])), WORDS_VALUE);
    this.addMeanings(index, titlePhrase?.meanings ?? new Set(), TITLE_VALUE);
    const titleWords = readSearchText(title).parts.flatMap(({ word }) => word.split(' '));
    this.addMeanings(index, new Set(titleWords.map((word) => `${LITERAL_SIGN}${word}`)), TITLE_VALUE);
  }

  private readPhrase(text: string): Phrase {
    const { plainText, parts, commonWords } = readSearchText(text);
    const meanings = new Set(parts.map(({ word, meaning }) => meaning ?? this.learnWord(word)));
    return { text: plainText, meanings, commonWords };
  }

  private learnWord(word: string): string {
    const meaning = this.knownWords.get(word) ?? meaningOf(word);
    this.knownWords.set(word, meaning);
    return meaning;
  }

  private addMeanings(taskIndex: number, meanings: ReadonlySet<string>, value: number): void {
    for (const meaning of meanings) {
      const values = this.valuesByMeaning.get(meaning) ?? new Map<number, number>();
      values.set(taskIndex, Math.max(value, values.get(taskIndex) ?? 0));
      this.valuesByMeaning.set(meaning, values);
    }
  }

  /** Returns the tasks that fit the text, with the best ones first. */
  search(text: string): TaskMatch[] {
    const searchText = readSearchText(text);
    const parts = this.interpretText(searchText);
    const isExact = parts.every((part) => part.isExact);
    const rarities = parts.map((part) => this.rarityOf(part));
    const totalRarity = rarities.reduce((total, rarity) => total + rarity, 0);

    const scores = new Map<number, number>();
    for (const [partIndex, part] of parts.entries()) {
      const share = (rarities[partIndex] ?? 0) / totalRarity;
      for (const [taskIndex, value] of this.valuesOf(part)) {
        scores.set(taskIndex, (scores.get(taskIndex) ?? 0) + value * share);
      }
    }

    const matches = Array.from(scores)
      .filter(([, coverage]) => coverage >= MIN_COVERAGE)
      .map(([taskIndex, coverage]) => {
        const { ref, weight, phrases } = this.tasks[taskIndex] as IndexedTask;
        const similarity = Math.max(
          ...phrases.map((phrase) => this.compare(parts, rarities, searchText.commonWords, phrase)),
        );
        const hasSameText = phrases.some((phrase) => phrase.text === searchText.plainText);
        const score = coverage + PHRASE_VALUE * similarity + (hasSameText ? SAME_TEXT_VALUE : 0);
        return { ref, score: weight * score, isExact, fitsWell: score >= MIN_SCORE_TO_FIT_WELL };
      })
      .sort((one, other) => other.score - one.score);
    const minScore = (matches[0]?.score ?? 0) * MIN_SHARE_OF_BEST;
    return matches.filter(({ score }) => score >= minScore);
  }

  private interpretText({ parts: textParts }: SearchText): SearchedPart[] {
    const lastIndex = textParts.length - 1;
    const usefulParts = textParts.filter(({ word }, index) => !this.saysNothing(word, index === lastIndex));
    const parts = usefulParts.length ? usefulParts : textParts;
    return parts.map((part) => this.interpret(part, part === textParts[lastIndex]));
  }

  /**
   * Whether a word says nothing about what somebody wants to do, such as a number, "6pm", "u12", a member's name or a word
   * that isn't complete yet.
   */
  private saysNothing(word: string, isLast: boolean): boolean {
    if (this.knownWords.has(word)) return false;

    const isName = this.names.has(word) || this.names.has(word.replace(/s$/, ''));
    const isNumber = /^u?\d+(am|pm|h|s)?$/.test(word);
    const isIncomplete =
      isLast && word.length < MIN_LENGTH_FOR_SYNONYMS && !this.interpret({ word }, true).certainties.size;
    return isName || isNumber || isIncomplete;
  }

  /** Finds out what a part of the searched text may mean. The last word may be incomplete. */
  private interpret({ word, meaning }: TextPart, isLast: boolean): SearchedPart {
    if (meaning) return { certainties: new Map([[meaning, 1]]), isExact: true };

    const isKnownWord = this.knownWords.has(word);
    const certainties = isLast ? this.completeWord(word, isKnownWord) : new Map<string, number>();
    // "Calen" is the beginning of "calendar", and not another form of "call".
    const isOtherForm = !certainties.size && this.valuesByMeaning.has(meaningOf(word));
    const isExact = isKnownWord || isOtherForm;
    if (isExact) {
      certainties.set(meaningOf(word), 1);
    }
    if (!certainties.size && word.length >= MIN_CORRECTED_LENGTH) {
      const maxMistakes = word.length >= MIN_LENGTH_FOR_TWO_MISTAKES ? 2 : 1;
      for (let mistakes = 1; mistakes <= maxMistakes && !certainties.size; mistakes++) {
        this.addMeaningsOfWords(certainties, CORRECTED_WORD_CERTAINTY, (known) =>
          hasFewMistakes(word, known, mistakes),
        );
      }
    }
    return { certainties, isExact };
  }

  /** Returns the meanings of the words that begin with these letters. Complete and short words only find titles. */
  private completeWord(word: string, isKnownWord: boolean): Map<string, number> {
    const certainties = new Map<string, number>();
    if (!isKnownWord && word.length >= MIN_LENGTH_FOR_SYNONYMS) {
      this.addMeaningsOfWords(certainties, COMPLETED_WORD_CERTAINTY, (known) => known.startsWith(word));
    } else if (word.length >= MIN_COMPLETED_LENGTH) {
      const titleWords = [...this.valuesByMeaning.keys()].filter((meaning) =>
        meaning.startsWith(`${LITERAL_SIGN}${word}`),
      );
      const hasFewLetters = word.length < MIN_LENGTH_FOR_SYNONYMS;
      const certainty = hasFewLetters ? FIRST_LETTERS_CERTAINTY : COMPLETED_WORD_CERTAINTY;
      titleWords.forEach((titleWord) => certainties.set(titleWord, certainty));
    }
    return certainties;
  }

  private addMeaningsOfWords(
    certainties: Map<string, number>,
    certainty: number,
    isPossible: (knownWord: string) => boolean,
  ): void {
    for (const [knownWord, meaning] of this.knownWords) {
      if (!isPossible(knownWord)) continue;

      certainties.set(meaning, Math.max(certainty, certainties.get(meaning) ?? 0));
    }
  }

  /** Returns how much this part of the text counts in each task that contains it. */
  private valuesOf({ certainties }: SearchedPart): Map<number, number> {
    const values = new Map<number, number>();
    for (const [meaning, certainty] of certainties) {
      for (const [taskIndex, value] of this.valuesByMeaning.get(meaning) ?? []) {
        values.set(taskIndex, Math.max(value * certainty, values.get(taskIndex) ?? 0));
      }
    }
    return values;
  }

  /** A word that only a few tasks contain says more about what somebody wants than a frequent one. */
  private rarityOf(part: SearchedPart): number {
    const frequency = this.valuesOf(part).size || UNKNOWN_WORD_FREQUENCY;
    return Math.log(1 + this.tasks.length / (1 + frequency));
  }

  /** Returns 1 if a phrase has the same meaning as the searched text, and 0 if they have nothing in common. */
  private compare(
    parts: readonly SearchedPart[],
    rarities: readonly number[],
    commonWords: ReadonlySet<string>,
    phrase: Phrase,
  ): number {
    let common = 0;
    let onlyInText = 0;
    const found = new Set<string>();
    for (const [index, { certainties }] of parts.entries()) {
      const meaning = [...certainties.keys()].find((one) => phrase.meanings.has(one));
      const rarity = rarities[index] ?? 0;
      if (meaning === undefined) {
        onlyInText += rarity;
      } else {
        common += rarity * (certainties.get(meaning) ?? 0);
        found.add(meaning);
      }
    }
    if (!common) return 0;

    let onlyInPhrase = 0;
    for (const meaning of phrase.meanings) {
      if (!found.has(meaning)) {
        onlyInPhrase += Math.log(
          1 + this.tasks.length / (1 + (this.valuesByMeaning.get(meaning)?.size ?? 0)),
        );
      }
    }
    const sharedWords = [...commonWords].filter((word) => phrase.commonWords.has(word)).length;
    common += COMMON_WORD_RARITY * sharedWords;
    onlyInText += COMMON_WORD_RARITY * (commonWords.size - sharedWords);
    onlyInPhrase += COMMON_WORD_RARITY * (phrase.commonWords.size - sharedWords);
    return common / (common + onlyInText + onlyInPhrase);
  }
}

/** Whether a word becomes the known one with this number of wrong, missing, additional or swapped letters. */
function hasFewMistakes(word: string, knownWord: string, maxMistakes: number): boolean {
  if (Math.abs(word.length - knownWord.length) > maxMistakes) return false;
  return countMistakes(word, knownWord, maxMistakes) <= maxMistakes;
}

/** Counts the mistakes from left to right. Stops as soon as there are too many. */
function countMistakes(word: string, knownWord: string, maxMistakes: number): number {
  let start = 0;
  while (start < word.length && word[start] === knownWord[start]) {
    start++;
  }
  const rest = word.slice(start);
  const knownRest = knownWord.slice(start);
  if (!rest || !knownRest) return Math.max(rest.length, knownRest.length);
  if (maxMistakes === 0) return 1;

  const left = maxMistakes - 1;
  const isSwapped = rest[0] === knownRest[1] && rest[1] === knownRest[0];
  return (
    1 +
    Math.min(
      countMistakes(rest.slice(1), knownRest.slice(1), left),
      countMistakes(rest.slice(1), knownRest, left),
      countMistakes(rest, knownRest.slice(1), left),
      isSwapped ? countMistakes(rest.slice(2), knownRest.slice(2), left) : Infinity,
    )
  );
}
