import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { membershipPurchase } from '../../invoices/invoices.screens';
import { membershipPrices, productPurchase } from '../products.screens';
import { PassService } from './pass.service';
import type { ProductKey } from './product-kinds';

/** Shows treasurers a product as members see it. It can't be bought there. */
@Service()
export class ProductPreviewService {
  private readonly account = inject(UserAccountService);
  private readonly modals = inject(ModalService);
  private readonly passes = inject(PassService);

  canPreview(typeKey: ProductKey | undefined): boolean {
    return typeKey === 'fixed' || typeKey === 'pass' || typeKey === 'membership';
  }

  async openPreview(product: Product): Promise<void> {
    const typeKey = product.productType?.key;
    const isSaved = product.stripeProductId > 0;
    if (typeKey === 'pass') {
      await this.passes.openPass(product, { isPreview: true });
    } else if (typeKey === 'membership' && isSaved) {
      await this.previewAsMember(product);
    } else if (typeKey === 'membership') {
      await this.previewPrices(product);
    } else {
      const inputs = { product: addTemporaryIds(product), productPreview: true };
      await this.modals.open(productPurchase, inputs, sidePanel);
    }
  }

  /** Shows a membership with all its prices. */
  async previewPrices(product: Product): Promise<void> {
    await this.modals.open(membershipPrices, { product: addTemporaryIds(product) });
  }

  /** Shows a saved membership in the pages where members choose one. */
  async previewAsMember(product: Product): Promise<void> {
    const { stripeProductId, clubSeasonId, title, description } = product;
    // The page shows a group of memberships, so this one becomes the only product of a group.
    const productGroup = {
      productGroupId: -1,
      clubSeasonId,
      heading: title,
      description,
      linkedProducts: [{ stripeProductId, groupDisplayName: '', product: addTemporaryIds(product) }],
    };
    const { userAccountId } = this.account.getCurrentUser();
    const inputs = {
      previewFromProducts: true,
      adminView: true,
      productGroup,
      targetUserAccountId: userAccountId,
    };
    await this.modals.open(membershipPurchase, inputs, { ...sidePanel, hasPageStack: true });
  }
}

const TEMPORARY_PRODUCT_ID = -2;
const FIRST_TEMPORARY_CONCESSION_ID = -3;

/** Gives temporary ids to a product and its concessions if they aren't saved yet, so that they can be selected. */
function addTemporaryIds(product: Product): Product {
  const isSaved = product.stripeProductId > 0;
  const stripeProductId = isSaved ? product.stripeProductId : TEMPORARY_PRODUCT_ID;
  const concessionaryProducts = product.concessionaryProducts.map((concession, index) => {
    if (concession.stripeProductId > 0) return concession;
    return { ...concession, stripeProductId: FIRST_TEMPORARY_CONCESSION_ID - index };
  });
  return { ...product, stripeProductId, concessionaryProducts };
}
