import { Directive, input } from '@angular/core';
import type { ScrollCustomEvent } from '@ionic/angular';

const CONDENSE_AFTER_PX = 46;

/** Makes a header smaller when the content below is scrolled. Use the directive on an `ion-content` with `scrollEvents`. */
@Directive({ selector: '[headerBarCondense]', host: { '(ionScroll)': 'condenseHeader($event)' } })
export class HeaderBarCondenseDirective {
  readonly headerRef = input.required<HTMLElement | { el: HTMLElement }>();

  protected condenseHeader(event: Event): void {
    const { scrollTop } = (event as ScrollCustomEvent).detail;
    const header = this.headerRef();
    const headerElement = 'el' in header ? header.el : header;
    headerElement.classList.toggle('condense', scrollTop > CONDENSE_AFTER_PX);
  }
}
