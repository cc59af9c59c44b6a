import { sanitise } from '@app/platform/data/markup';
import { formatSelection } from '../format-selection';

/** Parses HTML without running scripts or loading anything. */
export const parseHtml = (html: string) => new DOMParser().parseFromString(html, 'text/html').body;

const KEPT_ATTRIBUTES = ['href', 'src', 'alt', 'colspan', 'rowspan'];

/**
 * Cleans HTML that was copied from another program. Only emphasis, lists, alignment, links and pictures stay. `clean`
 * removes everything unsafe.
 */
export function cleanPastedHtml(html: string, clean = sanitise): string {
  const pastedContent = parseHtml(html);
  replaceHeadings(pastedContent);
  convertWordLists(pastedContent);
  const content = parseHtml(clean(pastedContent.innerHTML));
  removeLocalPictures(content);
  for (const element of content.querySelectorAll<HTMLElement>('*')) {
    simplifyFormat(element);
  }
  removeEmptyLines(content);
  return content.innerHTML;
}

/** Turns headings into bold lines. */
function replaceHeadings(content: HTMLElement): void {
  for (const heading of content.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const boldText = content.ownerDocument.createElement('strong');
    const line = content.ownerDocument.createElement('p');
    boldText.append(...heading.childNodes);
    line.append(boldText);
    heading.replaceWith(line);
  }
}

/** Removes pictures that are stored on the writer's own device, because nobody else can load them. */
function removeLocalPictures(content: HTMLElement): void {
  for (const picture of content.querySelectorAll('img')) {
    const isLoadable = /^(https?:|data:image\/)/i.test(picture.getAttribute('src') ?? '');
    if (!isLoadable) {
      picture.remove();
    }
  }
}

/** Removes all styles and other attributes of an element, except for its alignment and emphasis. */
function simplifyFormat(element: HTMLElement): void {
  const { textAlign, fontWeight, fontStyle } = element.style;
  const alignment = textAlign || element.getAttribute('align') || '';
  for (const { name } of [...element.attributes]) {
    if (!KEPT_ATTRIBUTES.includes(name)) {
      element.removeAttribute(name);
    }
  }
  if (['center', 'right', 'justify'].includes(alignment)) {
    element.style.textAlign = alignment;
  }
  // Text from Google's word processor is always inside a `b` element, even if it isn't bold.
  const hasNormalWeight = fontWeight === 'normal' || Number(fontWeight) === 400;
  const isWronglyBold = element.matches('b, strong') && hasNormalWeight;
  if (element.matches('span, font') || isWronglyBold) {
    replaceElement(element, emphasisTag(fontWeight, fontStyle));
  }
}

/** Word processors use styles for emphasis. For bold text, use `b`, because `strong` is only for headings. */
function emphasisTag(fontWeight: string, fontStyle: string): 'b' | 'em' | undefined {
  const isBold = Number(fontWeight) >= 600 || fontWeight === 'bold';
  if (isBold) return 'b';
  return fontStyle === 'italic' ? 'em' : undefined;
}

/** Replaces an element by another one with the same content. Without `newTag`, only the content stays. */
function replaceElement(element: HTMLElement, newTag: string | undefined): void {
  if (!newTag) {
    element.replaceWith(...element.childNodes);
    return;
  }
  const newElement = element.ownerDocument.createElement(newTag);
  newElement.append(...element.childNodes);
  element.replaceWith(newElement);
}

/** Removes empty lines, which word processors use as spacing. */
function removeEmptyLines(content: HTMLElement): void {
  for (const line of content.querySelectorAll('p')) {
    const isEmpty = !line.textContent.trim() && !line.querySelector('img');
    const isInTable = line.closest('td, th');
    if (isEmpty && !isInTable) {
      line.remove();
    }
  }
}

/** Inserts pasted content at the cursor, after cleaning it. */
export function pasteCleaned(event: ClipboardEvent, clean: (html: string) => string): void {
  event.preventDefault();
  const pastedHtml = event.clipboardData?.getData('text/html') ?? '';
  const cleanHtml = clean(pastedHtml);
  if (cleanHtml) {
    formatSelection('insertHTML', cleanHtml);
  } else {
    formatSelection('insertText', event.clipboardData?.getData('text/plain'));
  }
}

/** Pastes into an email. If only a picture was copied, the browser inserts it. */
export function pasteIntoEmail(event: ClipboardEvent): void {
  const containsText = event.clipboardData?.types.some((type) => type.startsWith('text/'));
  if (containsText) {
    pasteCleaned(event, cleanPastedHtml);
  }
}

/**
 * Turns lists from Microsoft's word processor into real lists. It writes each item as a paragraph that begins with a
 * bullet or a number.
 */
function convertWordLists(content: HTMLElement): void {
  for (const paragraph of content.querySelectorAll('p[class*="MsoListParagraph"]')) {
    const bulletOrNumber = paragraph.firstElementChild;
    const sign = bulletOrNumber?.textContent.trim() ?? '';
    const isListItem = /^(\W|[a-z]|\(?\w{1,4}[.)])$/i.test(sign);
    if (bulletOrNumber && isListItem) {
      bulletOrNumber.remove();
      const isNumbered = /\w[.)]$/.test(sign);
      moveToList(paragraph, isNumbered ? 'ol' : 'ul');
    }
  }
}

/** Turns a paragraph into an item of the list before it, or of a new list. */
function moveToList(paragraph: Element, listTag: 'ol' | 'ul'): void {
  const { ownerDocument, previousElementSibling } = paragraph;
  const item = ownerDocument.createElement('li');
  item.append(...paragraph.childNodes);
  if (previousElementSibling?.localName === listTag) {
    previousElementSibling.append(item);
    paragraph.remove();
  } else {
    const list = ownerDocument.createElement(listTag);
    list.append(item);
    paragraph.replaceWith(list);
  }
}
