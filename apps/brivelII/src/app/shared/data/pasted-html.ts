import { sanitise } from '@app/platform/data/markup';
import { formatSelection } from '../format-selection';

/** Nothing in a parsed document loads or runs. */
export const parseHtml = (html: string) => new DOMParser().parseFromString(html, 'text/html').body;

/** What each element may bring along. */
const kept = ['href', 'src', 'alt', 'colspan', 'rowspan'];

/**
 * What was copied in another program, without its looks: only emphasis, lists, alignment, links and pictures stay, and
 * its headings are lines in bold. `clean` says what else may not come in.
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
  // A picture within a document lies on the writer's own device.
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
    // Google's puts a whole copy into a "b" that isn't bold.
    const isPlain = element.matches('b, strong') && (fontWeight === 'normal' || Number(fontWeight) === 400);
    if (!element.matches('span, font') && !isPlain) continue;
    // Word processors write emphasis as a style. Only a heading becomes "strong", which the first page shows as a title.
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
  // They keep a distance there with empty lines.
  for (const line of body.querySelectorAll('p')) {
    if (!line.textContent.trim() && !line.closest('td, th') && !line.querySelector('img')) {
      line.remove();
    }
  }
  return body.innerHTML;
}

/** Takes what is pasted where the person writes, instead of the browser. */
export function paste(event: ClipboardEvent, clean: (html: string) => string): void {
  event.preventDefault();
  const html = clean(event.clipboardData?.getData('text/html') ?? '');
  if (html) {
    formatSelection('insertHTML', html);
  } else {
    formatSelection('insertText', event.clipboardData?.getData('text/plain'));
  }
}

/** The same in a mail. A picture that was copied by itself is put in by the browser. */
export function pasteLetter(event: ClipboardEvent): void {
  if (event.clipboardData?.types.some((type) => type.startsWith('text/'))) {
    paste(event, cleanPastedHtml);
  }
}

/** Microsoft's word processor writes a list as paragraphs, each with its sign or number. */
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
