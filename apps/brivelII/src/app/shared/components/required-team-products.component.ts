/*
 * Draws a heading and one row per product from a single input, with no state of its own. In each
 * row the shirt and the money sign share one grid cell, so the sign lies on top of the shirt. The
 * pair is hidden from screen readers, which read just the title.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { MoneySignComponent } from './money-sign.component';

/** Explains the small shirts on members' photos. Each shirt stands for a product that the team's members have to buy. */
@Component({
  selector: 'app-required-team-products',
  imports: [ionic, MoneySignComponent, TranslatePipe],
  template: `
    <h2>{{ 'shared.requiredProducts' | translate }}</h2>
    <ul>
      @for (product of requiredTeamProducts(); track product.stripeProductId) {
        <li>
          <span aria-hidden="true"
            ><ion-icon name="shirt" /><b><app-money-sign /></b
          ></span>
          {{ product.title }}
        </li>
      }
    </ul>
  `,
  styles: `
    :host {
      display: block;
      padding: var(--space-4);
      border-radius: var(--radius-card);
      background: var(--card);
    }
    h2 {
      margin: 0 0 var(--space-2);
      font-weight: 700;
    }
    ul {
      display: grid;
      gap: var(--space-2);
      margin: 0;
      padding: 0;
      list-style: none;
    }
    li {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    span {
      display: grid;
      place-items: center;
    }
    span > * {
      grid-area: 1 / 1;
    }
    ion-icon {
      font-size: 28px;
      color: var(--yes);
    }
    b {
      position: relative;
      color: white;
      font-size: 12px;
    }
  `,
  host: { class: 'newFormStyles' },
})
export class RequiredTeamProductsComponent {
  /**
   * The list is tracked by `stripeProductId`, so each id should occur once. An empty array still
   * shows the heading above an empty list, so the parent decides whether to show this component.
   */
  readonly requiredTeamProducts = input.required<Pick<Product, 'stripeProductId' | 'title'>[]>();
}
