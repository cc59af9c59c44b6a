/*
 * Checks the conversion of typed text to HTML and back, and the joining of choices.
 */
import { markupToText } from '@common/markup-text';
import { expect, it } from 'vitest';
import { joinChoices, textToMarkup } from './question-text';

it.each([
  ['One\n\nTwo', '<p>One</p><p>Two</p>'],
  ['  One   word \r\nanother\n', '<p>One word<br />another</p>'],
  ['', ''],
])('converts %j to paragraphs, and back to the typed text', (typed, markup) => {
  expect(textToMarkup(typed)).toBe(markup);
  // Compares the markup, because repeated spaces and outer line breaks in the typed text are lost.
  expect(textToMarkup(markupToText(markup))).toBe(markup);
});

it('escapes HTML in the typed text', () => {
  const typed = '1 < 2 & "<b>bold</b>"';
  expect(textToMarkup(typed)).not.toContain('<b>');
  expect(markupToText(textToMarkup(typed))).toBe(typed);
});

it('keeps invalid character codes', () => {
  // 99999999 is above the highest Unicode code point, 1114111.
  expect(markupToText('Tom &#38; Ann &#99999999; &amp; co.')).toBe('Tom & Ann &#99999999; & co.');
});

it('leaves out empty choices', () => {
  // The separator is a line break with a comma, unlike the comma within "Tea, cake".
  expect(joinChoices(['Yes', ' ', 'Tea, cake', ''])).toBe('Yes\n,Tea, cake');
});
