import { escapeMarkup } from '@app/platform/data/markup';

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

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ', amp: '&' };

/** The way back, for older texts with other markup, too. */
export function markupToText(markup: string): string {
  return markup
    .replace(/\s*\n\s*/g, ' ')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<\/(p|div|li|h\d)>/gi, '\n\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&(?:#(\d+)|(\w+));/g, (entity, code: string, name: string) =>
      code ? String.fromCodePoint(Number(code)) : (entities[name] ?? entity),
    )
    .trim();
}

/** For lists: on one line. */
export const withoutTags = (markup = '') => markupToText(markup).replace(/\s+/g, ' ');

/** The choices of a question in the one text that is kept of them. Empty ones would pass for the "no" at the end. */
export const joinChoices = (choices: readonly string[]) =>
  choices
    .map((choice) => choice.trim())
    .filter(Boolean)
    .join('\n,');
