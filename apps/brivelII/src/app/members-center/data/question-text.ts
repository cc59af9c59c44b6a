import { escapeMarkup } from '@app/platform/data/markup';
import { markupToText } from '@common/markup-text';

/** What an administrator types about a question, as paragraphs and lines. */
export function textToMarkup(text: string): string {
  const lines = text
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => line.trim().replace(/\s+/g, ' '));
  const plain = lines.join('\n').replace(/^\n+|\n+$/g, '');
  const marked = escapeMarkup(plain)
    .replace(/\n{2,}/g, '</p><p>')
    .replaceAll('\n', '<br />');
  return marked && `<p>${marked}</p>`;
}

/** For lists: on one line. */
export const withoutTags = (markup = '') =>
  markupToText(markup.replace(/<\/?a\b[^>]*>/gi, '')).replace(/\s+/g, ' ');

/** The choices of a question in the one text that is kept of them. Empty ones would pass for the "no" at the end. */
export const joinChoices = (choices: readonly string[]) =>
  choices
    .map((choice) => choice.trim())
    .filter(Boolean)
    .join('\n,');
