import { expect, it } from 'vitest';
import { QueryError, SearchIndex } from './search-index';

const people = [
  ['vc_1', 'Ann Lee', 'Women’s 2nds'],
  ['vc_2', 'Joanna Leek', 'Under 12 Otters'],
  ['vc_3', 'Oluwaseun Adébáyò-Fairweather', 'Men’s 1sts'],
  ['vc_4', 'Mateusz Łuczak', 'Veterans'],
  ['vc_5', 'Lee Anderson', 'Veterans', 'Club Admin.'],
  ['vc_6', 'Otto Quill', 'Veterans'],
] as const;
const index = new SearchIndex();
for (const [repoId, title, body, body2 = ''] of people) {
  index.add({ repoId, title, body, body2 });
}
const refs = (found: { ref: string }[]) => found.map(({ ref }) => ref.replace('vc_', ''));

it.each([
  // With a "*" before and after it, the word can be part of another one. Results that begin with the word come first.
  ['*ann*', ['1', '2']],
  ['*nn*', ['1', '2']],
  // A result must contain all words with a "+", in any order. With a "*", the last word may be incomplete.
  ['+ann +le*', ['1']],
  ['+lee +an*', ['1', '5']],
  ['ann +lee', ['1', '5']],
  // Without a "+", a result needs to contain only one of the words.
  ['ann veterans', ['1', '4', '5', '6']],
  ['admin', ['5']],
  // A word without a "*" has to be complete, also if it is both the beginning and the end of a name, as in "Otto".
  ['o', []],
  ['*adebayo*', ['3']],
  ['*luczak*', ['4']],
  ['*womens*', ['1']],
  ['title:lee', ['1', '5']],
  ['   ', []],
  ['*', []],
])('finds for %s', (query, expected) => {
  expect(refs(index.search(query))).toEqual(expected);
});

it.each([
  ['oluwasuen', 'two letters swapped'],
  ['oluwaseum', 'a wrong letter'],
  ['oluaseun', 'a missing letter'],
  ['oluwasseu', 'a letter too many, while the name is still typed'],
  ['fairwether adebayo', 'in one of two words'],
])('finds %s: %s', (text) => {
  expect(refs(index.searchSimilarWords(text))).toEqual(['3']);
});

it('doesn’t correct short words, and throws an error for invalid queries', () => {
  expect(index.searchSimilarWords('xee')).toEqual([]);
  expect(() => index.search('colour:red')).toThrow(QueryError);
});
