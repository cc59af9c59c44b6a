/*
 * Lists the linked products of a group in a modal and passes a tapped product to the screen that
 * fits its type. The rows join two inputs: the group gives the order and the display names, the
 * product list gives titles, descriptions and prices. A pass goes to the pass service, a
 * membership in a preview goes to the preview service, and everything else opens the purchase
 * modal. When the purchase modal returns a result, this modal closes with that same result, so its
 * opener learns how the purchase ended.
 */
import { Component, computed, inject, input } from '@angular/core';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { planTotal } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ProductGalleryComponent } from '../components/product-gallery.component';
import { PassService } from '../data/pass.service';
import { ProductPreviewService } from '../data/product-preview.service';
import { productPurchase, type PurchaseResult } from '../products.screens';

/** Lets a member choose one of the products in a group. */
@Component({
  selector: 'app-product-group-view',
  imports: [ionic, ModalHeadComponent, MoneyPipe, ProductGalleryComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="productGroup().heading" />
    <ion-content>
      @if (productGroup().clubMedia; as media) {
        <app-product-gallery [clubMedias]="[media]" [name]="productGroup().heading" />
      }
      @if (productGroup().description) {
        <p>{{ productGroup().description }}</p>
      }
      <h2>{{ 'productGroup.chooseOne' | translate }}</h2>
      <ion-list>
        @for (row of rows(); track row.product.stripeProductId) {
          <ion-item button (click)="openProduct(row.product)">
            <ion-label>
              <h3>{{ row.name }}</h3>
              @if (row.product.description) {
                <p>{{ row.product.description }}</p>
              }
            </ion-label>
            <strong slot="end">{{ getTotalPrice(row.product) | money: row.product.currency : true }}</strong>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
  styleUrl: './product-steps.css',
})
export class ProductGroupViewComponent extends ModalScreen<PurchaseResult> {
  private readonly modals = inject(ModalService);
  private readonly passes = inject(PassService);

  readonly productGroup = input.required<ProductGroup>();
  private readonly previews = inject(ProductPreviewService);
  readonly products = input.required<Product[]>();
  readonly isPreview = input<boolean>();

  protected readonly getTotalPrice = planTotal;
  protected readonly rows = computed(() =>
    this.productGroup().linkedProducts.flatMap(({ stripeProductId, groupDisplayName }) => {
      // A link without a match in the product list gives no row, so the template never meets an
      // undefined product. An empty display name falls back to the title as well, because ||
      // treats '' as missing.
      const product = this.products().find((one) => one.stripeProductId === stripeProductId);
      return product ? [{ product, name: groupDisplayName || product.title }] : [];
    }),
  );

  protected async openProduct(product: Product): Promise<void> {
    // The input is undefined if the opener leaves it out, and the calls below take a strict
    // boolean.
    const isPreview = !!this.isPreview();
    const isPass = product.stripeProductTypeId === ProductType.Pass;
    const isMembership = product.stripeProductTypeId === ProductType.Membership;
    if (isPass) {
      await this.passes.openPass(product, { isPreview });
    } else if (isMembership && isPreview) {
      // Outside a preview, a membership goes to the purchase modal like merchandise.
      await this.previews.previewAsMember(product);
    } else {
      await this.openPurchase(product, isPreview);
    }
  }

  private async openPurchase(product: Product, isPreview: boolean): Promise<void> {
    const inputs = { product, productPreview: isPreview };
    const result = await this.modals.open(productPurchase, inputs, sidePanel);
    // Without a result the group stays open, so the user can still choose another product.
    if (result) {
      await this.close(result);
    }
  }
}
