/*
 * Shows one pass in full, with gallery, price, description and last sale day, and leaves buying to
 * the pass card at the bottom. The pass is bound both ways, so when the card reloads it after a
 * failed order, the title and price above change too. The linked events are loaded here by product
 * id and handed down to the card.
 */
import { Component, computed, inject, input, model, resource } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { PassService } from '../data/pass.service';
import { LongTextComponent } from './long-text.component';
import { PassCardComponent } from './pass-card.component';
import { ProductGalleryComponent } from './product-gallery.component';

@Component({
  selector: 'app-pass-details',
  imports: [
    DateTimePipe,
    LongTextComponent,
    MoneyPipe,
    PassCardComponent,
    ProductGalleryComponent,
    TranslatePipe,
  ],
  template: `
    @let it = pass();
    @if (it.clubMedias?.length) {
      <app-product-gallery [clubMedias]="it.clubMedias!" [name]="it.title" />
    }
    @if (previewFromProducts()) {
      <p class="soft">{{ 'pass.preview' | translate }}</p>
    }
    <div class="what">
      <h2>{{ it.title }}</h2>
      <strong>{{ it.cost | money: it.currency : true }}</strong>
    </div>
    @if (it.description) {
      <app-long-text [text]="it.description" />
    }
    @if (it.availableUntilTimestamp > 1) {
      <p class="soft">
        {{
          'pass.until'
            | translate: { day: (it.availableUntilTimestamp | dateTime: 'toFormat' : 'd MMMM yyyy') }
        }}
      </p>
    }
    <app-pass-card
      [(pass)]="pass"
      [passEvents]="linkedEvents()"
      [previewFromProducts]="previewFromProducts()"
      [eventUsersNotPaid]="eventUsersNotPaid()"
    />
  `,
  styleUrls: ['../pages/product-purchase.page.css', './fields.css'],
})
export class PassDetailsComponent {
  private readonly passes = inject(PassService);

  readonly pass = model.required<Product>();
  readonly previewFromProducts = input(false);
  /**
   * Undefined lets the card offer the pass to everyone who can buy it, while an empty list offers
   * it to nobody.
   */
  readonly eventUsersNotPaid = input<readonly number[]>();

  /**
   * Depends on the id alone, so a reloaded pass with a new price keeps its events.
   */
  private readonly events = resource({
    params: shallowEqualComputed(() => this.pass().stripeProductId),
    // An id of 0 or less gives an empty list without a request.
    loader: ({ params: id }) => (id > 0 ? this.passes.getLinkedPassEvents(id) : Promise.resolve([])),
  });
  /**
   * Empty while loading and after a failure, when reading the value would throw.
   */
  protected readonly linkedEvents = computed(() => (this.events.hasValue() ? this.events.value() : []));
}
