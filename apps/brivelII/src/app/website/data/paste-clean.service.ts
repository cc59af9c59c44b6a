import { Injectable } from '@angular/core';
import { escapeMarkup, sanitise } from '@app/platform/data/markup';
import { formatSelection } from '@app/shared/format-selection';

const known = /^(https?:|mailto:|tel:|#|<%= dirRoute %>)/i;
const headings = 'h1, h2, h3, h4, h5, h6';

// Nothing in a parsed document loads or runs.
const parsed = (html: string) => new DOMParser().parseFromString(html, 'text/html').body;

/** Frees a text from what came along when it was pasted. */
@Injectable({ providedIn: 'root' })
export class PasteCleanService {
  /** Emphasis, lists, alignment and links stay; pictures, foreign styles and headings go. */
  cleanInput(html: string): string {
    const body = parsed(sanitise(html));
    for (const element of body.querySelectorAll('img, video, audio, picture, svg, iframe, script, style')) {
      element.remove();
    }
    for (const link of body.querySelectorAll('a')) {
      const address = (link.getAttribute('href') ?? '').trim();
      const isOutside = /^https?:/i.test(address);
      if (isOutside) link.target = '_blank';
      else if (!address.startsWith('<%= dirRoute %>')) link.removeAttribute('target');
      const isWord = address.length > 1 && !known.test(address);
      link.setAttribute('href', isWord ? `#${address}` : address || '#');
      link.removeAttribute('class');
      link.removeAttribute('style');
    }
    for (const heading of body.querySelectorAll(headings)) {
      const paragraph = heading.ownerDocument.createElement('p');
      paragraph.append(...heading.childNodes);
      heading.replaceWith(paragraph);
    }
    return body.textContent.trim() ? body.innerHTML : '';
  }

  /**
   * The same for what comes from another program: of its looks only emphasis, lists and alignment stay, and its headings
   * are lines in bold.
   */
  cleanPaste(html: string): string {
    const pasted = parsed(html);
    for (const heading of pasted.querySelectorAll(headings)) {
      const strong = pasted.ownerDocument.createElement('strong');
      strong.append(...heading.childNodes);
      heading.append(strong);
    }
    findLists(pasted);
    const body = parsed(this.cleanInput(pasted.innerHTML));
    for (const element of body.querySelectorAll<HTMLElement>('*')) {
      const { textAlign, fontWeight, fontStyle } = element.style;
      const align = textAlign || element.getAttribute('align') || '';
      for (const { name } of [...element.attributes]) if (name !== 'href') element.removeAttribute(name);
      if (['center', 'right', 'justify'].includes(align)) element.style.textAlign = align;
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
      if (!line.textContent.trim() && !line.closest('td, th')) line.remove();
    }
    return body.innerHTML;
  }

  /** Takes what is pasted where the person writes, instead of the browser. */
  paste(event: ClipboardEvent): void {
    event.preventDefault();
    const html = event.clipboardData?.getData('text/html');
    const clean = html && this.cleanPaste(html);
    if (clean) formatSelection('insertHTML', clean);
    else formatSelection('insertText', event.clipboardData?.getData('text/plain'));
  }

  /** The rows of a table that was copied by itself, also from a spreadsheet; none for any other text. */
  cellsOf(html: string, text: string): string[][] {
    if (!html) {
      const isTable = text.includes('\t');
      return isTable
        ? text
            .trimEnd()
            .split(/\r?\n/)
            .map((row) => row.split('\t').map(escapeMarkup))
        : [];
    }
    const body = parsed(html);
    const table = body.querySelector('table');
    for (const style of body.querySelectorAll('style')) style.remove();
    if (!table || body.textContent.trim() !== table.textContent.trim()) return [];
    return [...table.rows].map(({ cells }) =>
      [...cells].flatMap((cell) => {
        const beside = Array.from({ length: cell.colSpan - 1 }, () => '');
        return [
          this.cleanPaste(cell.innerHTML).replace(/^\s*<p>((?:(?!<p[ >]).)*)<\/p>\s*$/s, '$1'),
          ...beside,
        ];
      }),
    );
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
    if (list !== before) line.before(list);
    list.append(entry);
    line.remove();
  }
}
