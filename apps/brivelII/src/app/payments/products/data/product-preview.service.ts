import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { membershipPurchase } from '../../invoices/invoices.screens';
import { membershipPrices, productPurchase } from '../products.screens';
import { PassService } from './pass.service';
import type { ProductKey } from './product-kinds';

/** Shows treasurers a product as members see it. It can't be bought there. */
@Injectable({ providedIn: 'root' })
export class ProductPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly passes = inject(PassService);

  canShow(key: ProductKey | undefined): boolean {
    return key === 'fixed' || key === 'pass' || key === 'membership';
  }

  async show(product: Product): Promise<void> {
    const key = product.productType?.key;
    if (key === 'pass') return this.passes.openPass(product, { isPreview: true });
    if (key === 'membership' && product.stripeProductId > 0) return this.showAsMember(product);
    if (key === 'membership') return this.showPrices(product);

    const inputs = { product: numbered(product), productPreview: true };
    await this.modals.open(productPurchase, inputs, sidePanel);
  }

  /** Shows a membership with all its prices. */
  async showPrices(product: Product): Promise<void> {
    await this.modals.open(membershipPrices, { product: numbered(product) });
  }

  /** Shows a saved membership in the pages where members choose one. */
  async showAsMember(product: Product): Promise<void> {
    const { stripeProductId, clubSeasonId, title, description } = product;
    const productGroup = {
      productGroupId: -1,
      clubSeasonId,
      heading: title,
      description,
      linkedProducts: [{ stripeProductId, groupDisplayName: '', product: numbered(product) }],
    };
    const { userAccountId: targetUserAccountId } = this.account.getCurrentUser();
    const inputs = { previewFromProducts: true, adminView: true, productGroup, targetUserAccountId };
    await this.modals.open(membershipPurchase, inputs, { ...sidePanel, hasPageStack: true });
  }
}

/** Gives temporary ids to a product and its concessions if they aren't saved yet, so that they can be selected. */
const numbered = (product: Product): Product => ({
  ...product,
  stripeProductId: product.stripeProductId > 0 ? product.stripeProductId : -2,
  concessionaryProducts: product.concessionaryProducts.map((row, at) =>
    row.stripeProductId > 0 ? row : { ...row, stripeProductId: -3 - at },
  ),
});
