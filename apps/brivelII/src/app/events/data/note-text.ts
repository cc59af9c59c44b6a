import { escapeMarkup, sanitiseToNodes } from '@app/platform/data/markup';

/** Converts notes to plain text for the form. They are stored as markup. */
export function notesAsText(markup: string | undefined): string {
  const markupWithLineBreaks = (markup ?? '').replace(/<br\s*\/?>|<\/(?:p|div|li)>(?=.)/gis, '\n');
  return sanitiseToNodes(markupWithLineBreaks).textContent ?? '';
}

export function notesAsMarkup(text: string): string {
  return escapeMarkup(text.trim()).replaceAll('\n', '<br>');
}
