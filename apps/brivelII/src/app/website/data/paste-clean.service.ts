import { Service } from '@angular/core';
import { escapeMarkup, sanitise } from '@app/platform/data/markup';
import { cleanPastedHtml, parseHtml, pasteCleaned } from '@app/shared/data/pasted-html';

const COMPLETE_LINK = /^(https?:|mailto:|tel:|#|<%= dirRoute %>)/i;

/** Makes links to other websites open in a new tab, and removes the styles of all links. */
function cleanLink(link: HTMLAnchorElement): void {
  const address = (link.getAttribute('href') ?? '').trim();
  const isExternal = /^https?:/i.test(address);
  const isInternal = address.startsWith('<%= dirRoute %>');
  if (isExternal) {
    link.target = '_blank';
  } else if (!isInternal) {
    link.removeAttribute('target');
  }
  // An address that is only a word leads to a heading on the same page.
  const isHeading = address.length > 1 && !COMPLETE_LINK.test(address);
  link.setAttribute('href', isHeading ? `#${address}` : address || '#');
  link.removeAttribute('class');
  link.removeAttribute('style');
}

/** The cells of a table that was copied as text. Tabs separate its columns. */
function textTableCells(text: string): string[][] {
  const isTable = text.includes('\t');
  if (!isTable) return [];

  const rows = text.trimEnd().split(/\r?\n/);
  return rows.map((row) => row.split('\t').map(escapeMarkup));
}

/** Cleans up HTML that people paste into the website's pages. */
@Service()
export class PasteCleanService {
  /** Keeps emphasis, lists, alignment and links. Removes pictures, headings and other styles. */
  cleanInput(html: string): string {
    const body = parseHtml(sanitise(html));
    for (const element of body.querySelectorAll('img, video, audio, picture, svg, iframe, script, style')) {
      element.remove();
    }
    for (const link of body.querySelectorAll('a')) {
      cleanLink(link);
    }
    for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
      const paragraph = heading.ownerDocument.createElement('p');
      paragraph.append(...heading.childNodes);
      heading.replaceWith(paragraph);
    }
    const isEmpty = !body.textContent.trim();
    return isEmpty ? '' : body.innerHTML;
  }

  /** Cleans up HTML that was copied from another program. */
  cleanPaste(html: string): string {
    return cleanPastedHtml(html, (pasted) => this.cleanInput(pasted));
  }

  readonly paste = (event: ClipboardEvent) => pasteCleaned(event, (html) => this.cleanPaste(html));

  /**
   * Returns the cells of a copied table, for example from a spreadsheet. The result is empty if anything else was
   * copied.
   */
  copiedTableCells(html: string, text: string): string[][] {
    if (!html) return textTableCells(text);

    const body = parseHtml(html);
    const table = body.querySelector('table');
    for (const style of body.querySelectorAll('style')) {
      style.remove();
    }
    if (!table) return [];

    const isOnlyTable = body.textContent.trim() === table.textContent.trim();
    return isOnlyTable ? [...table.rows].map((row) => this.cleanRow(row)) : [];
  }

  private cleanRow({ cells }: HTMLTableRowElement): string[] {
    return [...cells].flatMap((cell) => {
      const html = this.cleanPaste(cell.innerHTML);
      // If the cell only contains one paragraph, remove the tags around its text.
      const content = html.replace(/^\s*<p>((?:(?!<p[ >]).)*)<\/p>\s*$/s, '$1');
      // A cell that spans several columns is followed by empty ones.
      const emptyCells = Array.from({ length: cell.colSpan - 1 }, () => '');
      return [content, ...emptyCells];
    });
  }
}
