import { Component, computed, input } from '@angular/core';

const illustratedCurrencies = ['EUR', 'GBP', 'USD'];

/** The icon for automatic monthly payments. It shows the club's currency, or the pound if there is no drawing of it. */
@Component({
  selector: 'app-auto-pay-badge',
  template: `<img alt="" [src]="iconUrl()" />`,
  styles: `
    img {
      display: block;
      inline-size: 28px;
      block-size: 28px;
    }
  `,
})
export class AutoPayBadgeComponent {
  readonly currency = input.required<string>();

  protected readonly iconUrl = computed(() => {
    const currency = this.currency().toUpperCase();
    const illustratedCurrency = illustratedCurrencies.includes(currency) ? currency : 'GBP';
    return `./assets/gfx/autopay/autopay-${illustratedCurrency}.svg`;
  });
}
