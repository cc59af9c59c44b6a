import { Component, computed, inject, input, resource } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { PassCardComponent } from '../components/pass-card.component';
import { ProductGalleryComponent } from '../components/product-gallery.component';
import { PassService } from '../data/pass.service';

/** All about one pass, over other pages. */
@Component({
  selector: 'app-pass-view',
  imports: [
    DateTimePipe,
    IonContent,
    MoneyPipe,
    PassCardComponent,
    ProductGalleryComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  template: `
    <app-vimbly-header [otherTitle]="'pass.title' | translate" [swipeClose]="false" />
    <ion-content>
      @let it = pass();
      @if (it.clubMedias; as medias) {
        @if (medias.length) {
          <app-product-gallery [clubMedias]="medias" [name]="it.title" />
        }
      }
      @if (previewFromProducts()) {
        <p class="soft">{{ 'pass.preview' | translate }}</p>
      }
      <div class="what">
        <h2>{{ it.title }}</h2>
        <strong>{{ it.cost | money: it.currency : true }}</strong>
      </div>
      @if (it.description) {
        <p>{{ it.description }}</p>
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
        [pass]="it"
        [passEvents]="linkedEvents()"
        [previewFromProducts]="!!previewFromProducts()"
      />
    </ion-content>
  `,
  styleUrl: './product-purchase.page.css',
})
export class PassViewComponent extends ModalScreen<void> {
  private readonly passes = inject(PassService);

  readonly pass = input.required<Product>();
  readonly previewFromProducts = input<boolean>();
  readonly isFromNewsfeedPromo = input<boolean>();

  private readonly events = resource({
    params: () => this.pass().stripeProductId,
    loader: ({ params: id }) => (id > 0 ? this.passes.getLinkedPassEvents(id) : Promise.resolve([])),
  });
  protected readonly linkedEvents = computed(() => (this.events.hasValue() ? this.events.value() : []));
}
