import { markupToText } from '@common/markup-text';
import { expect, it } from 'vitest';
import { joinChoices, textToMarkup } from './question-text';

it.each([
  ['One\n\nTwo', '<p>One</p><p>Two</p>'],
  ['  One   word \r\nanother\n', '<p>One word<br />another</p>'],
  ['', ''],
])('keeps %j as paragraphs, and shows it again as it was typed', (typed, markup) => {
  expect(textToMarkup(typed)).toBe(markup);
  expect(textToMarkup(markupToText(markup))).toBe(markup);
});

it('takes no markup from what is typed', () => {
  const typed = '1 < 2 & "<b>bold</b>"';
  expect(textToMarkup(typed)).not.toContain('<b>');
  expect(markupToText(textToMarkup(typed))).toBe(typed);
});

it('leaves a sign as it is that nobody can write', () => {
  expect(markupToText('Tom &#38; Ann &#99999999; &amp; co.')).toBe('Tom & Ann &#99999999; & co.');
});

it('leaves out choices that say nothing', () => {
  expect(joinChoices(['Yes', ' ', 'Tea, cake', ''])).toBe('Yes\n,Tea, cake');
});
