import { sanitise } from '@app/platform/data/markup';

/** A club's own text: what stands in its outermost element, and that element's style. Nothing when it is empty. */
export function clubText(text: string | undefined): { markup: string; style: string } | undefined {
  if (!text?.trim()) return undefined;

  const body = new DOMParser().parseFromString(sanitise(text), 'text/html').body;
  const [outer] = body.children;
  if (!(outer instanceof HTMLElement) || body.children.length > 1)
    return { markup: body.innerHTML, style: '' };

  // It may colour its card, but not lie over the app.
  for (const name of ['position', 'inset', 'top', 'left', 'right', 'bottom', 'z-index']) {
    outer.style.removeProperty(name);
  }
  return { markup: outer.innerHTML, style: outer.style.cssText };
}
