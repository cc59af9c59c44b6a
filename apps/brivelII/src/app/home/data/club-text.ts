import { sanitise } from '@app/platform/data/markup';

/**
 * Splits a club's own HTML text into the content of its outermost element and the style of this element. Returns
 * undefined if the text is empty.
 */
export function parseClubText(text: string | undefined): { markup: string; style: string } | undefined {
  if (!text?.trim()) return undefined;

  const body = new DOMParser().parseFromString(sanitise(text), 'text/html').body;
  const [outerElement] = body.children;
  if (!(outerElement instanceof HTMLElement) || body.children.length > 1) {
    return { markup: body.innerHTML, style: '' };
  }

  // The text may have its own colours, but must not cover other parts of the app.
  for (const name of ['position', 'inset', 'top', 'left', 'right', 'bottom', 'z-index']) {
    outerElement.style.removeProperty(name);
  }
  return { markup: outerElement.innerHTML, style: outerElement.style.cssText };
}
