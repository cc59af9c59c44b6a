import { escapeTypedBrackets, sanitiseToNodes } from '@app/platform/data/markup';

/**
 * Parts of a text in which `_` and `*` are no formatting: HTML comments, email addresses and web addresses, with or
 * without "https://".
 */
const UNFORMATTED_PARTS =
  /(<!--[^]*?-->|https?:\/\/\S+|[\p{L}\d._%+-]+@[\p{L}\d.-]+\.\p{L}{2,}|\b[\w.-]+\.[a-z]{2,}\/[^\s<]*|\b[\w.-]+\.[a-z]{2,}\.[a-z]{2,}\b)/giu;

/** Escapes typed text, so that the message shows it exactly as it was written. */
export function escapeTypedText(text: string): string {
  return text.replace(/&(?=#?\w+;)/g, '&amp;').replaceAll('<', '&lt;');
}

/** Turns `_text_` into italics and `*text*` into bold, except in addresses and links. */
export function replaceItalicsIfNotUrlOrEmail(text: string): string {
  return escapeTypedBrackets(text)
    .split(UNFORMATTED_PARTS)
    .map((piece, at) => (at % 2 ? piece : formatBetweenSigns(formatBetweenSigns(piece, '_', 'i'), '*', 'b')))
    .join('');
}

function formatBetweenSigns(text: string, sign: string, tag: string): string {
  const pair = new RegExp(`\\${sign}([^${sign}]+)\\${sign}`, 'g');
  return text.replace(pair, (whole: string, inner: string, at: number) => {
    const closing = at + whole.length - 1;
    const isInLink = isBeforeLinkEnd(text, at + 1) || isBeforeLinkEnd(text, closing);
    return isInLink ? whole : `<${tag}>${inner}</${tag}>`;
  });
}

/** Whether the next tag after this position closes a link. */
function isBeforeLinkEnd(text: string, from: number): boolean {
  const tag = text.indexOf('<', from);
  return tag >= 0 && text.startsWith('</a>', tag);
}

/** A message without its markup, for toasts, lists and the clipboard. */
export function plainText(text: string): string {
  if (!/[<&]/.test(text)) return text;
  const lines = text.replace(/<br\s*\/?>|<\/(p|li)>/gi, '\n');
  return (sanitiseToNodes(lines).textContent ?? '').trim();
}

/** Splits a draft into the markup with a link that another page has prepared, and the text that was typed after it. */
export function splitDraft(draft = ''): { prepared: string; typed: string } {
  const [, prepared = '', typed = draft] =
    /^(.*<a class="internalLink"[^>]*>[^<]*<\/a>\.*) ?(.*)$/s.exec(draft) ?? [];
  return { prepared, typed };
}

/** Puts a prepared message before the draft that the person has already written in this chat. */
export function putBeforeDraft(prepared: string, draft = '', preparedBefore = ''): string {
  const before = preparedBefore.trimEnd();
  const rest = draft.startsWith(before) ? draft.slice(before.length) : draft;
  const own = splitDraft(rest).typed.trim();
  if (!own || prepared.includes(own)) return prepared;
  return `${prepared.trimEnd()}${splitDraft(prepared).typed.trim() ? '\n' : ' '}${own}`;
}
