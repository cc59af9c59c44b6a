import { createComponent, EnvironmentInjector, inject, Injectable, type Type } from '@angular/core';
import type { SitePageComponent, SitePartComponent } from './site-component';

/** Draws pieces of the site in the background. Nobody sees them, and the page that is open doesn't notice. */
@Injectable({ providedIn: 'root' })
export class SiteDrawingService {
  private readonly environmentInjector = inject(EnvironmentInjector);

  /** What `read` takes from a piece and its elements. */
  async draw<Piece extends SitePageComponent | SitePartComponent, Read>(
    component: Type<Piece>,
    inputs: Record<string, unknown>,
    read: (piece: Piece, drawn: Element) => Read | Promise<Read>,
  ): Promise<Read> {
    const hostElement = document.createElement('div');
    const { environmentInjector } = this;
    const drawn = createComponent(component, { environmentInjector, hostElement });
    try {
      for (const [name, value] of Object.entries(inputs)) drawn.setInput(name, value);
      await drawn.instance.gather();
      drawn.changeDetectorRef.detectChanges();
      return await read(drawn.instance, plain(hostElement));
    } finally {
      drawn.destroy();
    }
  }
}

/** Without what the framework notes in it: comments, its own attributes, and the elements of components. */
function plain(host: Element): Element {
  const copy = host.cloneNode(true) as Element;
  const comments = document.createTreeWalker(copy, NodeFilter.SHOW_COMMENT);
  const found: Node[] = [];
  while (comments.nextNode()) found.push(comments.currentNode);
  for (const comment of found) comment.parentNode?.removeChild(comment);
  for (const element of copy.querySelectorAll('*')) {
    for (const { name } of Array.from(element.attributes)) {
      if (/^_ng|^ng-/.test(name)) element.removeAttribute(name);
    }
    if (element.localName.startsWith('app-')) element.replaceWith(...element.childNodes);
  }
  return copy;
}
