import { Injectable } from '@angular/core';
import { escapeMarkup, sanitise } from '@app/platform/data/markup';
import { cleanPastedHtml, parseHtml, pasteCleaned } from '@app/shared/data/pasted-html';

const known = /^(https?:|mailto:|tel:|#|<%= dirRoute %>)/i;

/** Cleans up pasted HTML. */
@Injectable({ providedIn: 'root' })
export class PasteCleanService {
  /** Keeps emphasis, lists, alignment and links. Removes pictures, headings and other styles. */
  cleanInput(html: string): string {
    const body = parseHtml(sanitise(html));
    for (const element of body.querySelectorAll('img, video, audio, picture, svg, iframe, script, style')) {
      element.remove();
    }
    for (const link of body.querySelectorAll('a')) {
      const address = (link.getAttribute('href') ?? '').trim();
      const isOutside = /^https?:/i.test(address);
      if (isOutside) {
        link.target = '_blank';
      } else if (!address.startsWith('<%= dirRoute %>')) {
        link.removeAttribute('target');
      }
      const isWord = address.length > 1 && !known.test(address);
      link.setAttribute('href', isWord ? `#${address}` : address || '#');
      link.removeAttribute('class');
      link.removeAttribute('style');
    }
    for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
      const paragraph = heading.ownerDocument.createElement('p');
      paragraph.append(...heading.childNodes);
      heading.replaceWith(paragraph);
    }
    return body.textContent.trim() ? body.innerHTML : '';
  }

  /** Cleans up HTML that was copied from another program. */
  cleanPaste(html: string): string {
    return cleanPastedHtml(html, (pasted) => this.cleanInput(pasted));
  }

  readonly paste = (event: ClipboardEvent) => pasteCleaned(event, (html) => this.cleanPaste(html));

  /**
   * Returns the cells if the copied text is a single table, for example from a spreadsheet. Otherwise, the result is
   * empty.
   */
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

    const body = parseHtml(html);
    const table = body.querySelector('table');
    for (const style of body.querySelectorAll('style')) {
      style.remove();
    }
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
