import { Directive, input } from '@angular/core';
import type { ScrollCustomEvent } from '@ionic/angular';

/** Makes a header smaller when the content below is scrolled. Use the directive on an `ion-content` with `scrollEvents`. */
@Directive({ selector: '[headerBarCondense]', host: { '(ionScroll)': 'condenseHeader($event)' } })
export class HeaderBarCondenseDirective {
  readonly headerRef = input.required<HTMLElement | { el: HTMLElement }>();

  protected condenseHeader(event: Event): void {
    const { detail } = event as ScrollCustomEvent;
    const header = this.headerRef();
    const element = 'el' in header ? header.el : header;
    element.classList.toggle('condense', detail.scrollTop > 46);
  }
}
