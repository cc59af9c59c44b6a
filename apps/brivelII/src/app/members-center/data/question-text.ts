import { escapeMarkup } from '@app/platform/data/markup';
import { markupToText } from '@common/markup-text';

/** Converts typed text to HTML with paragraphs and lines. */
export function textToMarkup(text: string): string {
  const lines = text
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => line.trim().replace(/\s+/g, ' '));
  const plainText = lines.join('\n').replace(/^\n+|\n+$/g, '');
  if (!plainText) return '';

  const markup = escapeMarkup(plainText)
    .replace(/\n{2,}/g, '</p><p>')
    .replaceAll('\n', '<br />');
  return `<p>${markup}</p>`;
}

/** Converts HTML to a single line of text for lists. */
export function markupToLine(markup = ''): string {
  const withoutLinks = markup.replace(/<\/?a\b[^>]*>/gi, '');
  return markupToText(withoutLinks).replace(/\s+/g, ' ');
}

export const removeEmptyChoices = (choices: readonly string[]) =>
  choices.map((choice) => choice.trim()).filter(Boolean);

/** Joins the choices of a question to the text in which they are stored. Empty choices are removed. */
export const joinChoices = (choices: readonly string[]) => removeEmptyChoices(choices).join('\n,');
