/*
 * Turns the fixed list of shops into links, each with a logo and a name, and cuts the list to the
 * number that the parent wants.
 */
import { Component, input } from '@angular/core';
import { retailers } from '../data/retailers';

/**
 * The grid fits as many columns as the width allows. Shops are tracked by file name, which also
 * selects the logo.
 */
@Component({
  selector: 'app-retailer-tiles',
  template: `
    @for (retailer of retailers().slice(0, count()); track retailer.file) {
      <a class="card" target="_blank" rel="noopener" [href]="retailer.address">
        <img alt="" width="48" height="48" [src]="'assets/brands/' + retailer.file + '.svg'" />
        {{ retailer.name }}
      </a>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(6.5rem, 1fr));
      gap: var(--space-2);
    }
    a {
      display: grid;
      justify-items: center;
      align-content: center;
      gap: var(--space-2);
      padding: var(--space-3) var(--space-1);
      font: var(--text-small);
      text-align: center;
      overflow-wrap: anywhere;
    }
  `,
})
export class RetailerTilesComponent {
  /**
   * Shows all shops by default. A larger number does no harm, because `slice` stops at the end.
   */
  readonly count = input(retailers.length);
  protected readonly retailers = () => retailers;
}
