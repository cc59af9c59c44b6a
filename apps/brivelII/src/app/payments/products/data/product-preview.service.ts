import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService, panel } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { membershipPurchase } from '../../invoices/invoices.screens';
import { productPurchase } from '../products.screens';
import { PassService } from './pass.service';
import type { ProductKey } from './product-kinds';

/** Shows a product as members see it. Nothing can be bought there. */
@Injectable({ providedIn: 'root' })
export class ProductPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly passes = inject(PassService);

  /** Memberships and tickets are shown from the club's list, so they have to be saved first. */
  canShow(key: ProductKey | undefined, isSaved = false): boolean {
    return key === 'fixed' || key === 'pass' || (isSaved && key === 'membership');
  }

  async show(product: Product): Promise<void> {
    if (product.productType?.key === 'pass') return this.passes.openPass(product, { isPreview: true });
    if (product.productType?.key === 'membership') return this.showAsMember(product);
    const inputs = { product: numbered(product), productPreview: true };
    await this.modals.open(productPurchase, inputs, panel);
  }

  async showAsMember({ stripeProductId, clubSeasonId, title, description }: Product): Promise<void> {
    const productGroup = {
      ...{ productGroupId: -1, clubSeasonId, heading: title, description },
      linkedProducts: [{ stripeProductId, groupDisplayName: '' }],
    };
    const { userAccountId: targetUserAccountId } = this.account.getCurrentUser();
    const inputs = { previewFromProducts: true, adminView: true, productGroup, targetUserAccountId };
    await this.modals.open(membershipPurchase, inputs, { ...panel, stack: true });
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
