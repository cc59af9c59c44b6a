import { sanitise } from '@app/platform/data/markup';

/** The HTML elements that a message for a group may contain. */
const allowedTags = new Set(['DIV', 'P', 'BR', 'B', 'STRONG', 'I', 'EM', 'U', 'UL', 'OL', 'LI', 'A', 'SPAN']);

/** Cleans the markup of a message, so that nothing in it can run or cover the app. */
export function cleanMessage(text: string): string {
  const template = document.createElement('template');
  template.innerHTML = sanitise(text.replace(/\n\s+/g, '\n').replace(/[^\S\n]+/g, ' '));
  for (const element of [...template.content.querySelectorAll('*')]) {
    if (!allowedTags.has(element.tagName)) {
      element.replaceWith(...element.childNodes);
      continue;
    }
    const { href } = element as HTMLAnchorElement;
    const isCentred =
      (element as HTMLElement).style.textAlign === 'center' || element.getAttribute('align') === 'center';
    for (const name of element.getAttributeNames()) {
      element.removeAttribute(name);
    }
    if (isCentred) {
      element.setAttribute('align', 'center');
    }
    if (element.tagName === 'A' && /^(https?|mailto|tel):/.test(href)) {
      element.setAttribute('href', href);
      element.setAttribute('target', '_blank');
      element.setAttribute('rel', 'noopener noreferrer');
    }
  }
  return template.innerHTML.trim();
}
