import { Injectable } from '@angular/core';
import { sanitise } from '@app/platform/data/markup';

const known = /^(https?:|mailto:|tel:|#|<%= dirRoute %>)/i;

/** Frees a text from what came along when it was pasted. */
@Injectable({ providedIn: 'root' })
export class PasteCleanService {
  /** Emphasis, lists, alignment and links stay; pictures, foreign styles and headings go. */
  cleanInput(html: string): string {
    // Nothing in a parsed document loads or runs.
    const { body } = new DOMParser().parseFromString(sanitise(html), 'text/html');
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
    for (const heading of body.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
      const paragraph = heading.ownerDocument.createElement('p');
      paragraph.append(...heading.childNodes);
      heading.replaceWith(paragraph);
    }
    return body.textContent.trim() ? body.innerHTML : '';
  }

  /** The same for what comes from another program: of its looks only emphasis, lists and alignment stay. */
  cleanPaste(html: string): string {
    const { body } = new DOMParser().parseFromString(this.cleanInput(html), 'text/html');
    for (const element of body.querySelectorAll<HTMLElement>('*')) {
      const { textAlign, fontWeight, fontStyle } = element.style;
      for (const { name } of [...element.attributes]) if (name !== 'href') element.removeAttribute(name);
      if (['center', 'right', 'justify'].includes(textAlign)) element.style.textAlign = textAlign;
      if (element.localName !== 'span' && element.localName !== 'font') continue;
      // Word processors write emphasis as a style.
      const strong = Number(fontWeight) >= 600 || fontWeight === 'bold' ? 'strong' : '';
      const name = strong || (fontStyle === 'italic' ? 'em' : '');
      if (!name) {
        element.replaceWith(...element.childNodes);
        continue;
      }
      const marked = body.ownerDocument.createElement(name);
      marked.append(...element.childNodes);
      element.replaceWith(marked);
    }
    return body.innerHTML;
  }
}
