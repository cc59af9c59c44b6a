import { sanitise } from '@app/platform/data/markup';
import { formatSelection } from '../format-selection';

/** Parses HTML without running scripts or loading anything. */
export const parseHtml = (html: string) => new DOMParser().parseFromString(html, 'text/html').body;

/** The attributes that are kept. */
const kept = ['href', 'src', 'alt', 'colspan', 'rowspan'];

/**
 * Cleans HTML that was copied from another program. It keeps only emphasis, lists, alignment, links and pictures, and
 * turns headings into bold lines. `clean` removes everything unsafe.
 */
export function cleanPastedHtml(html: string, clean = sanitise): string {
  const pasted = parseHtml(html);
  for (const heading of pasted.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const strong = pasted.ownerDocument.createElement('strong');
    const line = pasted.ownerDocument.createElement('p');
    strong.append(...heading.childNodes);
    line.append(strong);
    heading.replaceWith(line);
  }
  findLists(pasted);
  const body = parseHtml(clean(pasted.innerHTML));
  // Remove pictures that are stored on the writer's own device, because nobody else can load them.
  for (const picture of body.querySelectorAll('img')) {
    if (!/^(https?:|data:image\/)/i.test(picture.getAttribute('src') ?? '')) {
      picture.remove();
    }
  }
  for (const element of body.querySelectorAll<HTMLElement>('*')) {
    const { textAlign, fontWeight, fontStyle } = element.style;
    const align = textAlign || element.getAttribute('align') || '';
    for (const { name } of [...element.attributes]) {
      if (!kept.includes(name)) {
        element.removeAttribute(name);
      }
    }
    if (['center', 'right', 'justify'].includes(align)) {
      element.style.textAlign = align;
    }
    // Google puts everything that is copied into a `b` element that isn't bold.
    const isPlain = element.matches('b, strong') && (fontWeight === 'normal' || Number(fontWeight) === 400);
    if (!element.matches('span, font') && !isPlain) continue;
    // Word processors use styles for bold text. Use `b` for it, because `strong` is only for headings, which can become
    // a title.
    const bold = Number(fontWeight) >= 600 || fontWeight === 'bold' ? 'b' : '';
    const name = bold || (fontStyle === 'italic' ? 'em' : '');
    if (!name) {
      element.replaceWith(...element.childNodes);
      continue;
    }
    const marked = body.ownerDocument.createElement(name);
    marked.append(...element.childNodes);
    element.replaceWith(marked);
  }
  // Remove empty lines, which word processors use as spacing.
  for (const line of body.querySelectorAll('p')) {
    if (!line.textContent.trim() && !line.closest('td, th') && !line.querySelector('img')) {
      line.remove();
    }
  }
  return body.innerHTML;
}

/** Inserts pasted content at the cursor, after cleaning it. */
export function paste(event: ClipboardEvent, clean: (html: string) => string): void {
  event.preventDefault();
  const html = clean(event.clipboardData?.getData('text/html') ?? '');
  if (html) {
    formatSelection('insertHTML', html);
  } else {
    formatSelection('insertText', event.clipboardData?.getData('text/plain'));
  }
}

/** Inserts content into an email. If only a picture was copied, the browser inserts it. */
export function pasteLetter(event: ClipboardEvent): void {
  if (event.clipboardData?.types.some((type) => type.startsWith('text/'))) {
    paste(event, cleanPastedHtml);
  }
}

/**
 * Turns the list items of Microsoft's word processor into real lists. There, each one is a paragraph with its own
 * bullet or number.
 */
function findLists(body: HTMLElement): void {
  for (const line of body.querySelectorAll('p[class*="MsoListParagraph"]')) {
    const sign = line.firstElementChild;
    const mark = sign?.textContent.trim() ?? '';
    if (!sign || !mark || !/^(\W|[a-z]|\(?\w{1,4}[.)])$/i.test(mark)) continue;
    sign.remove();
    const kind = /\w[.)]$/.test(mark) ? 'ol' : 'ul';
    const before = line.previousElementSibling;
    const list = before?.localName === kind ? before : body.ownerDocument.createElement(kind);
    const entry = body.ownerDocument.createElement('li');
    entry.append(...line.childNodes);
    if (list !== before) {
      line.before(list);
    }
    list.append(entry);
    line.remove();
  }
}
