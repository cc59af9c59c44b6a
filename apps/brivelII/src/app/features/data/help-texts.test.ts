/*
 * Checks how tagged help texts become question lists and article bodies, including line breaks
 * inside elements and missing parts.
 */
import { expect, it } from 'vitest';
import { readArticle, readFaq } from './help-texts';

it('combines questions with their answers, and returns nothing if one is missing', () => {
  const one = '<question>\nWho\nplays? </question><answer><p>All.</p></answer>';
  expect(readFaq(one)).toEqual([{ question: 'Who\nplays?', answer: '<p>All.</p>' }]);
  // Two questions face one answer here, so matching by position can't be relied on and even the
  // complete pair is dropped.
  expect(readFaq(`${one}<question>And when?</question>`)).toEqual([]);
});

it('reads the text of an article', () => {
  expect(readArticle('<heading>A</heading><bodyContent> <p>B\nC</p> </bodyContent>').bodyContent).toBe(
    '<p>B\nC</p>',
  );
  expect(readArticle('').bodyContent).toBe('');
});
