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
  // Because the pattern is a group, `split()` also returns the parts that match it, at the odd indexes.
  const parts = escapeTypedBrackets(text).split(UNFORMATTED_PARTS);
  const formattedParts = parts.map((part, index) => {
    const matchesPattern = index % 2 === 1;
    return matchesPattern ? part : formatItalicsAndBold(part);
  });
  return formattedParts.join('');
}

function formatItalicsAndBold(text: string): string {
  const textWithItalics = formatBetweenSigns(text, '_', 'i');
  return formatBetweenSigns(textWithItalics, '*', 'b');
}

/** Puts an HTML tag around each text that stands between two of these signs. */
function formatBetweenSigns(text: string, sign: string, tag: string): string {
  const pattern = new RegExp(`\\${sign}([^${sign}]+)\\${sign}`, 'g');
  return text.replace(pattern, (match: string, innerText: string, start: number) => {
    const lastSign = start + match.length - 1;
    const isInLink = isInLinkText(text, start + 1) || isInLinkText(text, lastSign);
    return isInLink ? match : `<${tag}>${innerText}</${tag}>`;
  });
}

/** Whether a position is within the text of a link, so that the next tag is the end of this link. */
function isInLinkText(text: string, position: number): boolean {
  const nextTag = text.indexOf('<', position);
  return nextTag >= 0 && text.startsWith('</a>', nextTag);
}

/** A message without its markup, for toasts, lists and the clipboard. */
export function plainText(text: string): string {
  const hasMarkup = /[<&]/.test(text);
  if (!hasMarkup) return text;

  const withLineBreaks = text.replace(/<br\s*\/?>|<\/(p|li)>/gi, '\n');
  return (sanitiseToNodes(withLineBreaks).textContent ?? '').trim();
}

/**
 * Splits a draft into a prepared message that ends with a link, and the text that the person has typed after it. Other
 * pages of the app prepare such messages.
 */
export function splitDraft(draft = ''): { preparedMessage: string; otherText: string } {
  const endOfPreparedMessage = /<a class="internalLink"[^>]*>[^<]*<\/a>\.*/;
  const wholeDraft = new RegExp(`^(.*${endOfPreparedMessage.source}) ?(.*)$`, 's');
  const [, preparedMessage = '', otherText = draft] = wholeDraft.exec(draft) ?? [];
  return { preparedMessage, otherText };
}

/**
 * Puts a prepared message before the text that the person has already typed in this chat. If the draft begins with
 * another prepared message, `previousMessage`, that one is removed.
 */
export function putBeforeDraft(message: string, draft = '', previousMessage = ''): string {
  const oldBeginning = previousMessage.trimEnd();
  const remainingDraft = draft.startsWith(oldBeginning) ? draft.slice(oldBeginning.length) : draft;
  const typedText = splitDraft(remainingDraft).otherText.trim();
  if (!typedText || message.includes(typedText)) return message;

  const endsWithLink = !splitDraft(message).otherText.trim();
  const separator = endsWithLink ? ' ' : '\n';
  return `${message.trimEnd()}${separator}${typedText}`;
}
