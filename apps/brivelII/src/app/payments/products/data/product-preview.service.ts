import { inject, Injectable } from '@angular/core';
import { ModalService, panel } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { productPurchase } from '../products.screens';
import { PassService } from './pass.service';
import type { ProductKey } from './product-kinds';

/** Shows a product as members see it. Nothing can be bought there. */
@Injectable({ providedIn: 'root' })
export class ProductPreviewService {
  private readonly modals = inject(ModalService);
  private readonly passes = inject(PassService);

  canShow(key: ProductKey | undefined): boolean {
    return key === 'fixed' || key === 'pass';
  }

  async show(product: Product): Promise<void> {
    if (product.productType?.key === 'pass') return this.passes.openPass(product, { isPreview: true });
    const inputs = { product: numbered(product), productPreview: true };
    await this.modals.open(productPurchase, inputs, panel);
  }
}

/** What isn't saved yet has no id by which it could be chosen. */
const numbered = (product: Product): Product => ({
  ...product,
  stripeProductId: product.stripeProductId > 0 ? product.stripeProductId : -2,
  concessionaryProducts: product.concessionaryProducts.map((row, at) =>
    row.stripeProductId > 0 ? row : { ...row, stripeProductId: -3 - at },
  ),
});
