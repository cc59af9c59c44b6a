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
      else link.removeAttribute('target');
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
}
