import { sanitise } from '@app/platform/data/markup';

/** The HTML elements that a message for a group may contain. */
const allowedTags = new Set(['DIV', 'P', 'BR', 'B', 'STRONG', 'I', 'EM', 'U', 'UL', 'OL', 'LI', 'A', 'SPAN']);

/** Removes everything from a message's markup that could run in the app, or hide parts of it. */
export function cleanMessage(text: string): string {
  const template = document.createElement('template');
  const textWithSingleSpaces = text.replace(/\n\s+/g, '\n').replace(/[^\S\n]+/g, ' ');
  template.innerHTML = sanitise(textWithSingleSpaces);
  for (const element of [...template.content.querySelectorAll<HTMLElement>('*')]) {
    if (allowedTags.has(element.tagName)) {
      cleanAttributes(element);
    } else {
      element.replaceWith(...element.childNodes);
    }
  }
  return template.innerHTML.trim();
}

/** Removes all attributes, except for the address of a link and centred text. */
function cleanAttributes(element: HTMLElement): void {
  const { href } = element as HTMLAnchorElement;
  const isCentred = element.style.textAlign === 'center' || element.getAttribute('align') === 'center';
  for (const name of element.getAttributeNames()) {
    element.removeAttribute(name);
  }
  if (isCentred) {
    element.setAttribute('align', 'center');
  }
  const isSafeLink = element.tagName === 'A' && /^(https?|mailto|tel):/.test(href);
  if (isSafeLink) {
    element.setAttribute('href', href);
    element.setAttribute('target', '_blank');
    element.setAttribute('rel', 'noopener noreferrer');
  }
}
